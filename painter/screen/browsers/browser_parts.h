// What the list of units and the lists of fields share.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "display/widgets/owned_window.h"
#include "painter/common/browsing/pick_list.h"
#include "painter/screen/model/messages.h"

namespace painter::screen {

// Over the canvas. The program ends when there is no room for it.
window_owner open_list_window();

painter::list_command button(int command, screen_text label, std::optional<screen_text> help = {});

// A form with one input. It stays open for as long as the check has a complaint. None when cancelled.
using answer_check = std::function<std::optional<screen_text>(const std::string& answer)>;
std::optional<std::string> ask_line(screen_text title, screen_text prompt, const answer_check& check = {});

// Asks for a field by its name, and for its subscript. An unknown field may be defined on the spot, which
// changes the unit's text. None when cancelled.
std::optional<painter::browse_entry> get_other();

// Whether the clauses are those of one field, and nothing else.
bool is_definition(const std::string& name, const std::string& clauses);
// Adds a definition to the unit's header, or before the unit. False when the change was refused.
bool add_definition(const std::string& name, const std::string& clauses, bool is_local);

}  // namespace painter::screen
