// The customise key: starts the screen customiser on the user's workstation, and tells it which screen is
// meant and by which shares it reaches this machine's files.
#include <unistd.h>

#include <array>
#include <fstream>
#include <utility>

#include "display/client/client_info.h"
#include "display/client/services.h"
#include "display/widgets/dialogs.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/custom/customiser.h"

// The value of a line "KEY = VALUE" of the sharing configuration.
static std::optional<std::string> setting(std::string_view line, std::string_view key) {
    const std::size_t equals = line.find('=');
    std::string name(trimmed(line.substr(0, equals)));
    map2lower(name);
    if (equals == line.npos || name != key) return std::nullopt;
    return std::string(trimmed(line.substr(equals + 1)));
}

std::string smb_share_map(std::istream& configuration, std::string& host) {
    constexpr std::size_t longest_map = 2038;
    std::string map, share;
    for (std::string line; std::getline(configuration, line);) {
        if (line.starts_with('[')) {
            const std::size_t end = line.find(']');
            share = end == line.npos ? "" : line.substr(1, end - 1);
        }
        if (share.empty()) continue;
        if (const auto name = setting(line, "netbios name")) host = *name;
        std::string path = setting(line, "path").value_or("");
        if (path.starts_with("%H") || path.starts_with("%h")) path = environment_text("HOME");
        if (path.empty()) continue;
        const std::string item = (map.empty() ? "" : ":") + std::exchange(share, {}) + "=" + path;
        if (map.size() + item.size() <= longest_map) map += item;
    }
    return map;
}

static void add_shares(std::vector<std::string>& arguments) {
    std::array<char, 101> own_name{};
    if (gethostname(own_name.data(), own_name.size() - 1) != 0) return;
    std::ifstream configuration("/usr/local/samba/lib/smb.conf");
    if (!configuration) configuration.open("/etc/samba/smb.conf");
    std::string host = own_name.data();
    const std::string map = smb_share_map(configuration, host);
    if (!map.empty()) arguments.insert(arguments.end(), {"-n", host.substr(0, host.find('.')), map});
}

// Those that stand on the mode bar.
static std::string mode_names() {
    constexpr int unseen = mode_rec::show | mode_rec::next_record | mode_rec::previous_record |
                           mode_rec::next_scr | mode_rec::prev_scr;
    const bool all_seen = (get(scr->record(), screen_rec::s_flags) & screen_rec::prompt_search) != 0;
    std::string names;
    for (const mode_entry& mode : scr->modes)
        if (mode.name != "~-custom" && (all_seen || !(mode.flags & unseen)))
            names += (names.empty() ? "" : ",") + mode.name;
    return names;
}

static std::vector<std::string> customiser_arguments(const std::string& customiser) {
    std::vector<std::string> arguments{customiser, prg->path};
    if (!prg->customisation_file.empty())
        arguments.insert(arguments.end(), {"-m", prg->customisation_file});
    else if (const std::string search_path = environment_text("ZORPCSPATH"); !search_path.empty())
        arguments.insert(arguments.end(), {"-l", search_path});
    if (scr) {
        arguments.insert(arguments.end(),
                         {"-s", std::string(table_text(get(scr->record(), screen_rec::s_name)))});
        const bool is_screen =
            (get(scr->record(), screen_rec::s_flags) & screen_rec::kind) == screen_rec::screen;
        if (const std::string modes = mode_names(); is_screen && !modes.empty())
            arguments.insert(arguments.end(), {"-c", modes});
    }
    add_shares(arguments);
    return arguments;
}

std::string workstation_setting(const std::string& key, std::size_t longest) {
    std::string value(longest + 1, '\0');
    if (di_get_reg_val(key, value) <= 0) return {};
    return value.substr(0, value.find('\0'));
}

void report_not_run(const std::string& program) {
    dispmsg("%s %s", text_of(runtime_text::not_run), program.c_str());
}

int di_cust_screen() {
    if (!prg || !prg->image) return 0;
    const std::string customiser = workstation_setting("/HKEY_LOCAL_MACHINE/Software/TALVEN/ZORSCR/Path_op6");
    if (customiser.empty()) {
        dispmsg("%s", text_of(runtime_text::no_customiser));
        return 0;
    }
    const std::string with_note =
        workstation_setting("/HKEY_CURRENT_USER/Software/TALVEN/ZorScreen/LaunchMessage");
    if (!with_note.starts_with('N') && !with_note.starts_with('n'))
        message_box(
            "Screen Customiser Launch",
            "NOTE: Changes made to a screen will not take effect until you exit back to the main menu.");
    ackmsg();
    if (di_serv_exec_task(customiser_arguments(customiser), {}, true) < 0) report_not_run(customiser);
    return 0;
}
