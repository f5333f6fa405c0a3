// The section menu, and the commands of it that have windows of their own.
#pragma once

namespace painter::report {

void showscreens();  // until the user leaves it

void doadd();    // command groups, one after the other
void doother();  // the page options

}  // namespace painter::report
