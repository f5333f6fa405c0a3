// Makes a pre-printed form of a page that another program has printed in PCL level 4.
#pragma once

#include <string>
#include <string_view>

// The page up to its second printer reset, without resets, page ejects and the choice of a paper source, and
// behind it what sets the printer up for a report's text, of 80 columns or wide.
std::string pcl_to_form(std::string_view pcl, bool wide);
