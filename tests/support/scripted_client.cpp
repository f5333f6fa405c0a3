// The scripted client: reading messages, the model of windows, the services, and the user's actions.
#include "tests/support/scripted_client.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

constexpr std::int64_t ok_button_id = 0x7F000001;

// --- messages ---

static std::string from_base64(const std::string& text) {
    // Six bits come in per character, and a byte goes out once eight are waiting. "QUI=" gives 16
    // and 20, twelve bits, of which the upper eight are 65, "A"; with 8 for the "I" the next byte
    // is 66, "B", and the two bits left over are dropped.
    std::string bytes;
    unsigned bits = 0, count = 0;
    for (const char c : text.substr(0, text.find('='))) {
        const int value = c >= 'a'               ? c - 'a' + 26
                          : c >= 'A'             ? c - 'A'
                          : c >= '0' && c <= '9' ? c - '0' + 52
                          : c == '+'             ? 62
                                                 : 63;
        bits = bits << 6 | static_cast<unsigned>(value);
        if ((count += 6) >= 8) bytes += static_cast<char>(bits >> (count -= 8));
    }
    return bytes;
}

// Splits a message into its two letters, numbers that each stand before their capital letter, and
// a text that runs to the end. "rs2F5T1P" gives F = 2, T = 5 and P = 1. After ";" the text is
// plain, after ":" it is base64.
static client_message parse(const std::string& raw) {
    client_message message{raw.substr(0, 2), {}, {}, raw};
    // An ESC here means that another sequence began before this message had its CR.
    if (raw.find('\33') != raw.npos) throw std::runtime_error("ESC inside the message " + raw);
    if (message.command == "vx") {
        message.text = raw.substr(2);
        return message;
    }
    for (std::size_t at = 2; at < raw.size();) {
        if (raw[at] == ';' || raw[at] == ':') {
            message.text = raw[at] == ';' ? raw.substr(at + 1) : from_base64(raw.substr(at + 1));
            break;
        }
        const std::size_t end = raw.find_first_not_of("0123456789.", at);
        // Refuses a letter without a number, a number without a letter, and anything but a capital
        // behind the number.
        if (end == at || end == raw.npos || raw[end] < 'A' || raw[end] > 'Z')
            throw std::runtime_error("bad parameter in the message " + raw);
        message.parameters[raw[end]] = std::stod(raw.substr(at, end - at));
        at = end + 1;
    }
    return message;
}

// Tells which messages stay open for the test when neither its own answer nor a service has sent
// bytes.
static bool waits_for_user(const client_message& message) {
    return message.command[0] == 'i' || (message.command == "xv" && message['F'] == 3);
}

static terminal_options line_options(client_options options) {
    // emplace leaves a ZORTERM that the test has set as it is.
    options.environment.emplace("ZORTERM", "zorclient");
    return {.environment = options.environment};
}

// --- the model ---

static double real(const client_message& message, char letter, double otherwise) {
    // Only a missing letter gives the other value; a 0 that was sent counts.
    return message.has(letter) ? message.parameters.at(letter) : otherwise;
}

static void set_text(client_field& field, const std::string& text) {
    // Row 0 of a column is its heading, which is kept as the field's text; only rows from 1 are
    // cells. A button's text ends at the first tab.
    if (field.type == client_field::column && field.row > 0)
        field.cells[static_cast<int>(field.row)] = text;
    else
        field.text = field.type == client_field::button ? text.substr(0, text.find('\t')) : text;
}

static void create(client_window& window, const client_message& message) {
    // A number that is used again starts afresh, without the cells and the help of the earlier
    // field.
    client_field& field = window.fields[message['I']] = {};
    field.id = message['I'];
    field.type = message.has('T') ? message['T'] : std::int64_t{client_field::label};
    field.flags = message['F'];
    field.grid_id = message['M'];
    field.row = real(message, 'Y', 0);
    field.col = real(message, 'X', 0);
    field.width = real(message, 'W', 0);
    field.height = real(message, 'H', 1);
    field.text = message.text.value_or("");  // of a column: its heading
    // Only buttons go through set_text here, since a column created with a row above 0 would
    // otherwise get its heading as a cell.
    if (field.type == client_field::button) set_text(field, field.text);
}

static void update_flags(std::int64_t& flags, const client_message& message) {
    // With T the bits of F are taken away, without it they are added: flags 5 and F = 4 give 1
    // with T, and 5 without. A missing F changes nothing.
    flags = message['T'] ? flags & ~message['F'] : flags | message['F'];
}

static void update(client_field& field, const client_message& message) {
    update_flags(field.flags, message);
    // The row must be set before the text, because set_text chooses a column's cell by it.
    field.row = real(message, 'Y', field.row);
    field.col = real(message, 'X', field.col);
    if (message.has('S')) field.sort_order = static_cast<int>(message['S']);
    if (message.text) set_text(field, *message.text);
}

static void clear(client_window& window, const client_message& message) {
    const double row = real(message, 'Y', 0), col = real(message, 'X', 0);
    const double rows = real(message, 'H', 0), cols = real(message, 'W', 0);
    // Without a height and a width the whole window is meant. F = 1 then removes the fields
    // themselves; otherwise they stay and lose only their texts.
    const bool all = rows == 0 && cols == 0;
    if (all && message['F'] == 1) window.fields.clear();
    for (auto& [id, field] : window.fields) {
        // A field must lie wholly inside. With Y = 2 and H = 3 the area ends at row 5, so a field
        // of height 1 is inside on row 4 but not on row 5.
        const bool inside = field.row >= row && field.row + field.height <= row + rows && field.col >= col &&
                            field.col + field.width <= col + cols;
        if ((all || inside) && field.type <= client_field::label) field.text.clear();
    }
}

// Step 0 clears the rows.
static void move_cells(client_field& column, int first, int last, int step) {
    // A second map keeps a moved text from overwriting one that has yet to move. For rows 2 to 5
    // and step -1, the text of row 2 is dropped, 3 to 5 go to 2 to 4, and row 5 ends up without a
    // cell. Rows outside the range stay.
    std::map<int, std::string> moved;
    for (auto& [row, text] : column.cells) {
        if (row < first || row > last) moved[row] = text;
        if (step && std::min(row, row + step) >= first && std::max(row, row + step) <= last)
            moved[row + step] = text;
    }
    column.cells = moved;
}

static void scroll(client_window& window, const client_message& message) {
    const int first = static_cast<int>(message['F']), last = static_cast<int>(real(message, 'T', 255));
    const int step = message.command == "rx" ? 0 : message['S'] ? 1 : -1;
    // An unknown number throws out_of_range here, which take() turns into a report.
    const client_field* area = message['I'] ? &window.fields.at(message['I']) : nullptr;
    for (auto& [id, field] : window.fields) {
        // In a grid the columns stay and their cells move. Elsewhere the fields themselves change
        // their row, limited to the width of the area if one is named.
        if (area && area->type == client_field::grid) {
            if (field.grid_id == area->id) move_cells(field, first, last, step);
        } else if (field.type != client_field::review && field.row >= first && field.row <= last &&
                   (!area || (field.col >= area->col && field.col < area->col + area->width))) {
            field.row += step;
        }
    }
}

// Without the blanks around it and the mark of its hot key.
static std::string plain(std::string label) {
    // An "&" before a blank is ordinary text, so "A & B" keeps it, while "&Save" becomes "Save".
    if (const std::size_t mark = label.find('&'); mark != label.npos && label[mark + 1] != ' ')
        label.erase(mark, 1);
    // A label of nothing but blanks becomes empty, as the search then gives npos and erase takes
    // everything.
    label.erase(0, label.find_first_not_of(' '));
    return label;
}

std::int64_t client_message::operator[](char letter) const {
    // Fractions are cut off, and a missing letter looks like a 0; has() tells them apart.
    return has(letter) ? static_cast<std::int64_t>(parameters.at(letter)) : 0;
}

// No message is taken before the first wait, so a test can still set `answer`, `files` or
// `registry` after this.
scripted_client::scripted_client(const screen_program& program, const std::string& name,
                                 const client_options& options)
    : line(program.start(name, line_options(options))), version(options.version) {}

scripted_client::scripted_client(const std::vector<std::string>& command, const client_options& options)
    : line(command, line_options(options)), version(options.version) {}

// What stands between messages is for the terminal: a bell, or what a child prints.
void scripted_client::take_messages() {
    const std::string& bytes = line.bytes();
    for (std::size_t start; (start = bytes.find('\33', bytes_taken)) != bytes.npos;) {
        // Too short to tell what kind of sequence it is. bytes_taken stays, so the next call looks
        // at the same ESC again.
        if (bytes.size() < start + 3) return;
        const bool is_task = bytes.compare(start + 1, 2, "vx") == 0;
        if (!is_task && bytes[start + 1] != 'm') {
            // Another escape sequence: only its ESC is passed over, and the search goes on behind
            // it.
            bytes_taken = start + 1;
            continue;
        }
        const std::size_t end = bytes.find('\r', start);
        if (end == bytes.npos) return;
        // Moved on before the message is parsed, so one that throws isn't taken a second time.
        bytes_taken = end + 1;
        // A task has its letters right behind the ESC, other messages have an "m" between: ESC
        // "mcw1I;Menu" CR is kept as "cw1I;Menu".
        start += is_task ? 1 : 2;
        messages.push_back(parse(bytes.substr(start, end - start)));
        take(messages.back());
    }
}

void scripted_client::take(const client_message& message) {
    // The test's answer is asked first, but serve() runs in any case, since it also keeps the
    // programs, the registry and the files up to date. Only its bytes give way.
    std::optional<std::string> bytes = answer ? answer(message) : std::nullopt;
    if (const auto usual = serve(message); !bytes) bytes = usual;
    if (message.command != "nm") open_request.reset();  // the program has gone on without an answer
    if (bytes) {
        line.type(*bytes);
    } else if (waits_for_user(message)) {
        open_request = message;
    }
    try {
        // Comes after serve(), which adds the program and its window 0 on "pi"; until then there
        // is nothing to draw on.
        if (!programs.empty()) draw(message);
    } catch (const std::out_of_range&) {
        fail("no such window or field: " + message.raw);
    }
}

void scripted_client::draw(const client_message& message) {
    // Drawing goes to the newest program; when "pd" has removed it, the one before it is drawn on
    // again.
    auto& windows = programs.back().windows;
    const std::string& command = message.command;
    if (command == "cw") windows[message['I']].id = message['I'];
    if ((command == "cw" || command == "aw" || command == "uw") && message.text)
        windows.at(message['I']).title = *message.text;
    if (command == "uw") update_flags(windows.at(message['I']).flags, message);
    if (command == "tw") windows.at(message['I']).tag = message.text.value_or("");
    // at() makes an unknown window an error, where erase alone would ignore it.
    if (command == "dw") windows.erase(windows.at(message['I']).id);
    if (command == "xw") clear(windows.at(message['I']), message);
    if (command == "cf") create(windows.at(message['P']), message);
    if (command == "rs" || command == "rx") scroll(windows.at(message['P']), message);
    // Looked up only when a command calls it, as the others need not name a field.
    const auto field = [&]() -> client_field& { return windows.at(message['P']).fields.at(message['I']); };
    if (command == "uf") update(field(), message);
    if (command == "hf") field().help = message.text.value_or("");
    if (command == "rc") field().current_row = static_cast<int>(real(message, 'Y', -1));
    // The id is copied, for erase destroys the field that holds it.
    if (command == "df") windows.at(message['P']).fields.erase(std::int64_t{field().id});
}

// --- services ---

std::string scripted_client::reply_bytes(const std::string& letter_and_fields) {
    return "\33n" + letter_and_fields + "\r";
}

std::optional<std::string> scripted_client::transfer(const client_message& message) {
    client_transfer& file = transfers[message['I']];
    const std::string text = message.text.value_or("");
    const std::int64_t type = message['F'];
    // The types up to 3 begin a transfer: the text is its name, and whatever an earlier one left
    // under this number is gone.
    if (type <= 3) file = {type, text, "", false, false};
    if (type == 4) file.closed = true;
    if (type == 5) file.abandoned = true;
    if (type == 7) return reply_bytes("r;C:\\tmp\\transfer" + std::to_string(message['I']));
    if (type == 10) file.data.clear();
    // Types that end in 8 or 9 bring data behind a prefix of two characters, where "e," means
    // base64. From 18 on they are also acknowledged: 8 only appends, 18 appends and gets "r1S".
    if (type % 10 >= 8) file.data += text.starts_with("e,") ? from_base64(text.substr(2)) : text.substr(2);
    return type >= 18 ? std::optional(reply_bytes("r1S")) : std::nullopt;
}

std::optional<std::string> scripted_client::serve(const client_message& message) {
    const std::string &command = message.command, text = message.text.value_or("");
    const std::string before_tab = text.substr(0, text.find('\t'));
    const auto result = [](bool yes) { return reply_bytes(yes ? "r1S" : "r0S"); };
    // A process that is already known gets no second entry and no version reply.
    if (command == "pi" && message['P'] &&
        !std::ranges::count(programs, message['P'], &program_windows::process)) {
        programs.push_back({message['P'], {{0, {}}}});
        return reply_bytes("v" + version);
    }
    if (command == "pd") std::erase_if(programs, [&](auto& one) { return one.process == message['P']; });
    if (command == "ns") status[message['F']] = text;
    if (command == "ft") return transfer(message);
    if (command == "vf")
        return reply_bytes("d;" + programs.back().windows.at(message['P']).fields.at(message['I']).text);
    if (command == "vx") {
        tasks.push_back(text);
        // A task is answered with this single character, without the frame of reply_bytes().
        return std::string(1, task_answer);
    }
    if (command == "rv") return registry.contains(text) ? reply_bytes("r;" + registry[text]) : result(false);
    // The text is name, tab, value: "lang", a tab and "en" store "en" under "lang". The positive
    // reply follows further down, so this must not return.
    if (command == "sv") registry[before_tab] = text.substr(before_tab.size() + 1);
    if (command == "dv") return result(registry.erase(text));
    if (command == "re" || (command == "si" && message['F'] == 1)) return result(files.contains(text));
    // Reached only when F isn't 1, which asks whether the file exists. Storing gets no reply.
    if (command == "si") files.insert(before_tab);
    // "xv" with F = 3 is left out because it waits for the user.
    if (command == "sv" || (command == "xv" && message['F'] <= 2)) return result(true);
    if (command == "gv" && message['F'] == 1) return reply_bytes("r;C:\\client");
    if (command == "gv" || (command[0] == 'e' && command != "et")) return result(false);
    return std::nullopt;
}

// --- waiting ---

void scripted_client::fail(const std::string& what) const {
    std::string report = what + "\nThe last messages:\n";
    // The minimum keeps the unsigned difference from wrapping when there are fewer than 25
    // messages.
    for (const std::string& raw : raw_since(messages.size() - std::min<std::size_t>(messages.size(), 25)))
        report += "  " + raw.substr(0, 200) + '\n';
    // Takes the window with the highest number rather than window(), which would wait for a
    // request and could fail again.
    if (!programs.empty()) report += picture(programs.back().windows.rbegin()->second);
    // A logic_error, so that wait_until(), which catches runtime_error, doesn't report the same
    // failure twice.
    throw std::logic_error(report);
}

void scripted_client::wait_until(const std::function<bool()>& condition, const std::string& what) {
    try {
        // New messages are taken before each look at the condition, so it can rely on the model
        // being up to date.
        line.wait_until([&] { return take_messages(), condition(); }, what);
    } catch (const std::runtime_error& error) {
        const std::string reason = error.what();
        fail(reason.substr(0, reason.find(" on this screen")));
    }
}

const client_message& scripted_client::request() {
    // Doesn't use the request up: further calls give the same one until press() answers it or the
    // program goes on.
    wait_until([&] { return open_request.has_value(); }, "a request");
    return *open_request;
}

void scripted_client::wait_for(const std::string& text) {
    // screen() waits for a request, and then the text is looked for just once. A text that comes
    // only with a later request is not waited for.
    if (screen().find(text) == std::string::npos) fail("the window doesn't show \"" + text + "\"");
}

int scripted_client::wait_for_end() {
    wait_until([&] { return line.has_ended(); }, "the end");
    const int exit_status = line.wait_for_end();
    // Takes what the program wrote last, which may have arrived after the previous look.
    take_messages();
    return exit_status;
}

// --- the user ---

void scripted_client::press(const std::string& bytes) {
    request();
    // Forgotten before the bytes go out, so that the next request() waits for a new one instead of
    // finding this one.
    open_request.reset();
    line.type(bytes);
}

void scripted_client::reply(const std::string& letter_and_fields) {
    press(reply_bytes(letter_and_fields));
}

void scripted_client::enter(const std::string& text, int left_by) {
    client_field& entered = current_field();
    // In a column the request names the row, and set_text needs it to choose the cell.
    if (open_request->has('Y')) entered.row = real(*open_request, 'Y', 0);
    set_text(entered, text);
    // The model already has the new text at this point. "Ada" is sent as "d;Ada", or as "d8S;Ada"
    // when left_by is 8.
    reply("d" + (left_by ? std::to_string(left_by) + "S" : "") + ";" + text);
}

void scripted_client::click(const std::string& label) {
    const client_field& clicked = field(label);
    // A button, or the field that the request is for, is sent as "b"; a click on any other field
    // is sent as "s".
    const bool presses = clicked.type == client_field::button || clicked.id == request()['I'];
    reply((presses ? "b" : "s") + std::to_string(clicked.id) + "I");
}

void scripted_client::point(char mouse_event, int row, int column) {
    reply(std::string{'m', mouse_event} + std::to_string(row) + 'Y' + std::to_string(column) + 'X');
}

void scripted_client::enter_and_click(const std::string& text, const std::string& label) {
    // Found before the new text is set, or that text might itself match the label.
    const client_field& clicked = field(label);
    set_text(current_field(), text);
    const char* const how = clicked.id == ok_button_id             ? "d2S"
                            : clicked.type == client_field::button ? "d128S"
                                                                   : "d64S";
    reply(how + std::to_string(clicked.id) + "F;" + text);
}

void scripted_client::filter(std::int64_t column, int operation, const std::string& values,
                             int highlight_mode, const std::string& colours) {
    const std::string entry = std::to_string(column) + "I" + std::to_string(operation) + "F" + colours;
    // All three messages go out in one press, since each press uses up a request. filter(7, 2,
    // "x") sends "f0S", "f7I2F;x" and "f1F".
    press(reply_bytes("f" + std::to_string(highlight_mode) + "S") + reply_bytes("f" + entry + ";" + values) +
          reply_bytes("f1F"));
}

client_window& scripted_client::window() {
    const std::int64_t id = request()['P'];
    return programs.back().windows.at(id);
}

client_window& scripted_client::window_behind() {
    // Windows are ordered by number, so the one behind is that with the next lower number.
    const auto at = programs.back().windows.find(request()['P']);
    if (at == programs.back().windows.begin()) fail("no window lies behind that one");
    return std::prev(at)->second;
}

client_field& scripted_client::current_field() {
    if (!request().has('I')) fail("the request is for no field");
    return window().fields.at(request()['I']);
}

client_field& scripted_client::field(const std::string& text) {
    // The first round wants the whole label and the second a part of it, so "OK" finds its button
    // even if "OK to print" has a lower number. Within a round the lowest number wins.
    for (const bool whole : {true, false})
        for (auto& [id, one] : window().fields)
            if (!one.hidden() && (whole ? plain(one.text) == text : plain(one.text).find(text) != text.npos))
                return one;
    fail("no field shows \"" + text + "\"");
}

std::string scripted_client::picture(const client_window& shown) const {
    // Sorted by row and then by column, so the texts come out as they are read, whatever the order
    // of the fields' numbers.
    std::map<int, std::map<double, std::string>> rows;
    for (const auto& [id, one] : shown.fields) {
        if (one.hidden() || one.type == client_field::bitmap) continue;
        for (const auto& [row, text] : one.cells) rows[row][one.col] += text;
        // A column's heading appears only as long as it has no cells.
        if (one.cells.empty() && !one.text.empty())
            rows[static_cast<int>(one.row)][one.col] += plain(one.text);
    }
    std::string all = shown.title + '\n';
    for (const auto& [row, texts] : rows) {
        for (const auto& [col, text] : texts) all += text + ' ';
        // Each row in the map has at least one text, so the last character is the blank behind it.
        all.back() = '\n';
    }
    return all;
}

std::string scripted_client::screen() {
    return picture(window());
}

std::vector<std::string> scripted_client::grid_rows() {
    std::map<double, const client_field*> columns;
    std::set<int> filled;
    for (const auto& [id, one] : window().fields) {
        // Ordered by position, not by number. Hidden columns are included, unlike in picture().
        if (one.type == client_field::column) columns[one.col] = &one;
        for (const auto& [row, text] : one.cells)
            if (!text.empty()) filled.insert(row);
    }
    std::vector<std::string> rows;
    for (const int row : filled) {
        std::string cells;
        // A missing cell still gives its '|', so the places stay the same: "Ada" beside an empty
        // cell gives "Ada|".
        for (const auto& [col, one] : columns)
            cells += (one->cells.contains(row) ? plain(one->cells.at(row)) : "") + '|';
        rows.push_back(cells.substr(0, cells.size() - 1));
    }
    return rows;
}

std::size_t scripted_client::open_windows() const {
    // Window 0, which each program has from its start, isn't counted.
    return programs.empty() ? 0 : programs.back().windows.size() - 1;
}

std::vector<std::string> scripted_client::raw_since(std::size_t first) const {
    std::vector<std::string> raw;
    // A test that notes messages.size() before an action gets just the messages that came after
    // it.
    for (; first < messages.size(); first++) raw.push_back(messages[first].raw);
    return raw;
}
