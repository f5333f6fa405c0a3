// What the customise key and triggers ask of the user's workstation.
#pragma once

#include <istream>
#include <string>

// A value of the workstation's registry; empty when it can't be read.
std::string workstation_setting(const std::string& key, std::size_t longest = 511);
void report_not_run(const std::string& program);

// "SHARE=PATH:SHARE=PATH" from the configuration of this machine's file sharing, which may rename the host.
std::string smb_share_map(std::istream& configuration, std::string& host);
