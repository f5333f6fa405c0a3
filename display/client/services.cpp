// The services that are one request each: DDE, file transfers, the report viewer, the registry and values.
#include "display/client/services.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "display/client/protocol.h"
#include "display/internal.h"
#include "lib/base64.h"
#include "lib/text.h"

static std::string_view without_blanks(std::string_view text) {
    return without_trailing_blanks(before_nul(text));
}

static std::string joined(std::string_view first, std::string_view second) {
    return std::string(first) + '\t' + std::string(second);
}

static int reply_into(std::span<char> buffer, di_window* window = nullptr) {
    di_serv_wait wait{di_serv_wait::service, window, buffer.size()};
    const int reply = di_serv_reply(wait);
    wait.give_text(buffer);
    return reply;
}

// The length of the text that a reply above 0 has brought; otherwise the buffer is empty.
static int text_reply(std::span<char> buffer, di_window* window = nullptr) {
    if (reply_into(buffer, window) < 1 && !buffer.empty()) buffer[0] = '\0';
    return static_cast<int>(std::ranges::find(buffer, '\0') - buffer.begin());
}

// --- DDE ---

int can_dde() {
    return di_serv_connected();
}

static int dde_ask(std::string_view command, int conversation, std::string_view text, std::size_t longest,
                   std::span<char> buffer = {}) {
    if (!can_dde() || text.size() > longest) return 0;
    di_serv_begin(command).put_int_if(command != "ei", conversation, 'I').end_msg(text);
    return std::max(reply_into(buffer), 0);
}

int dde_initiate(std::string_view service, std::string_view topic) {
    constexpr std::size_t longest = 198;  // with the TAB
    return dde_ask("ei", 0, joined(without_blanks(service), without_blanks(topic)), longest);
}

int dde_execute(int conversation, std::string_view command) {
    constexpr std::size_t longest = 510;
    return dde_ask("ex", conversation, without_blanks(command), longest);
}

int dde_poke(int conversation, std::string_view item, std::string_view data) {
    constexpr std::size_t longest = 598;  // with the TAB
    return dde_ask("ep", conversation, joined(without_blanks(item), without_blanks(data)), longest);
}

int dde_request(int conversation, std::string_view item, std::span<char> buffer) {
    constexpr std::size_t longest = 98;
    return dde_ask("er", conversation, without_blanks(item), longest, buffer);
}

int dde_terminate(int conversation) {
    if (!can_dde()) return conversation;
    di_serv_begin("et").put_nonzero(conversation, 'I').end_msg();
    di_serv_flush();
    return conversation;
}

void dde_terminate_all() {
    dde_terminate(0);
}

int dde_error_status() {
    if (!can_dde()) return 0;
    di_serv_begin("es").end_msg();
    return std::max(di_serv_reply(), 0);
}

// --- file transfers ---

static bool is_first_release_before(int minor_version) {
    return di_serv_version() == 4.0 && _zorclient_minor_ver < minor_version;
}

static bool di_serv_xml_ack() {
    static const bool wanted = [] {
        const char* const setting = std::getenv("ZORXMLACK");
        return setting && setting != std::string_view("NO") && setting != std::string_view("OFF");
    }();
    return wanted;
}

// The nearest kind of chunk that this client takes and the user wants.
static di_transfer_type chunk_type(di_transfer_type type) {
    const bool takes_text = !is_first_release_before(10), acknowledges = !is_first_release_before(7);
    if (type == di_ft_acknowledged_text && !(di_serv_xml_ack() && takes_text))
        type = di_ft_acknowledged_bytes;
    if (type == di_ft_acknowledged_bytes && !(di_serv_xml_ack() && acknowledges)) type = di_ft_bytes;
    return type == di_ft_text && !takes_text ? di_ft_bytes : type;
}

static bool is_plain(char byte) {
    return (byte >= ' ' && byte <= '~') || byte == '\t' || byte == '\n' || byte == '\r';
}

static di_serv_message begin_transfer(int transfer, di_transfer_type type) {
    return di_serv_begin("ft").put_int(transfer, 'I').put_int(type, 'F');
}

static int transfer_reply(std::size_t room, std::string* answer) {
    di_serv_wait wait{di_serv_wait::service, nullptr, room};
    const int reply = di_serv_reply(wait);
    if (answer) *answer = std::move(wait.text);
    return reply;
}

static int send_chunk(int transfer, di_transfer_type type, std::string_view data, std::string* answer) {
    if (data.empty()) return 0;
    const bool as_text =
        (type == di_ft_text || type == di_ft_acknowledged_text) && std::ranges::all_of(data, is_plain);
    begin_transfer(transfer, type)
        .end_msg_as_is(as_text ? "t," + std::string(data) : "e," + base64_encode(data));
    const bool waits = type == di_ft_acknowledged_bytes || type == di_ft_acknowledged_text;
    return waits && transfer_reply(data.size(), answer) < 0 ? -1 : transfer;
}

int di_serv_file_trans(int transfer, di_transfer_type type, std::string_view data, std::string* answer) {
    constexpr std::size_t longest_path = 255;
    static int di_serv_transfer_count;
    const bool opens = type >= di_ft_open && type <= di_ft_open_file;
    if (opens) transfer = ++di_serv_transfer_count;
    if (transfer <= 0 || !di_serv_connected() || di_serv.lost) return -1;
    switch (type) {
        case di_ft_open:
        case di_ft_open_named:
        case di_ft_open_file:
            if (data.empty() && type != di_ft_open) return -1;
            begin_transfer(transfer, type).end_msg(data.empty() ? di_text() : di_text(data));
            return transfer;
        case di_ft_close:
        case di_ft_abandon:
        case di_ft_again:
        case di_ft_control: begin_transfer(transfer, type).end_msg(); return transfer;
        case di_ft_ask_path:
            if (!answer) return -1;
            begin_transfer(transfer, type).end_msg();
            return transfer_reply(longest_path, answer) < 1 ? -1 : transfer;
        case di_ft_bytes:
        case di_ft_text:
        case di_ft_acknowledged_bytes:
        case di_ft_acknowledged_text: return send_chunk(transfer, chunk_type(type), data, answer);
    }
    return -1;
}

// --- the report viewer ---

namespace {

enum viewer_function { view_start = 1, view_pages, view_end, view_print, view_pages_sent };

}  // namespace

static di_serv_message begin_view(viewer_function function, int transfer) {
    return di_serv_begin("xv").put_int(function, 'F').put_int(transfer, 'I');
}

int di_serv_start_xml_view(int transfer, int a) {
    begin_view(view_start, transfer).put_int(a, 'A').end_msg();
    return di_serv_reply();
}

int di_serv_set_xml_view_pages(int transfer, int a, int b) {
    begin_view(view_pages, transfer).put_int(a, 'A').put_int(b, 'B').end_msg();
    return di_serv_reply();
}

int di_serv_end_xml_view(int transfer, std::span<char> buffer) {
    constexpr int first_request = 0x7FFF0000, last_request = 0x7FFF00FF;
    begin_view(view_end, transfer).end_msg();
    const int reply = reply_into(buffer);
    return reply >= first_request && reply <= last_request ? di_viewer_request(reply - first_request) : reply;
}

int di_serv_xml_print(int transfer, int a, int b, int c, std::string_view printer) {
    begin_view(view_print, transfer).put_int(a, 'A').put_int(b, 'B').put_int(c, 'C').end_msg(printer);
    return 0;
}

int di_serv_send_xml_pages(int transfer, int page_transfer, int first, int last) {
    begin_view(view_pages_sent, transfer)
        .put_int(page_transfer, 'T')
        .put_int(first, 'A')
        .put_int(last, 'B')
        .end_msg();
    return 0;
}

// --- registry, files and values ---

static bool changes_registry() {
    return di_serv_version() >= 6.4;
}

int di_serv_get_reg_val(std::string_view key, std::span<char> buffer) {
    di_serv_begin("rv").end_msg(key);
    return text_reply(buffer);
}

int di_serv_set_reg_val(std::string_view key, std::string_view value) {
    if (!changes_registry()) return 0;
    di_serv_begin("sv").end_msg(joined(key, value));
    return di_serv_reply();
}

int di_serv_del_reg_val(std::string_view key) {
    if (!changes_registry()) return 0;
    di_serv_begin("dv").end_msg(key);
    return di_serv_reply();
}

int di_serv_file_exists(std::string_view path) {
    di_serv_begin("re").end_msg(path);
    return di_serv_reply() > 0;
}

int di_serv_get_value(di_window* window, di_value_kind kind, std::span<char> buffer, int value) {
    di_serv_begin("gv")
        .put_int(kind, 'F')
        .put_int_if(window, window ? window->client_id : 0, 'I')
        .put_int_if(kind == di_value_colour && value >= 0, value, 'C')
        .put_int_if(kind == di_value_metric && value >= 0, value, 'M')
        .end_msg();
    if (!buffer.empty()) return text_reply(buffer, window);
    int reply = reply_into({}, window);
    if (kind != di_value_user_view) return reply;
    while (reply == di_key_column_filter || reply == di_key_column_highlight || reply == di_key_none)
        reply = reply_into({}, window);
    return 0;
}
