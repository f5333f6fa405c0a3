// What the workstation client does for a program besides showing it: conversations with other applications,
// files sent to the workstation, programs started there, the report viewer, its registry and pictures.
// The di_serv_ calls are for a program in zorclient_mode; a lost client makes those that wait give -1.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

struct di_window;

// What the client has told about itself, besides _zorclient_version.
extern int _zorclient_minor_ver;
extern std::string zorclient_address;  // empty when it gave none
extern int di_login_session_id;
extern std::uint8_t di_use_winhelp;
// The client's version; asks for it when nothing has been sent yet.
double di_serv_version();

// --- DDE. On any terminal: without a client, for a text that is too long and on failure they give 0. ---

int can_dde();
int dde_initiate(std::string_view service, std::string_view topic);  // the conversation
int dde_execute(int conversation, std::string_view command);
int dde_poke(int conversation, std::string_view item, std::string_view data);
// A NUL follows the data where the buffer has room for it.
int dde_request(int conversation, std::string_view item, std::span<char> buffer);
int dde_terminate(int conversation);  // gives its argument
void dde_terminate_all();
int dde_error_status();

// --- files for the workstation ---

enum di_transfer_type {
    di_ft_open = 1,        // the data is a name, which may be left out
    di_ft_open_named = 2,  // these two need the name
    di_ft_open_file = 3,
    di_ft_close = 4,  // after the last chunk
    di_ft_abandon = 5,
    di_ft_ask_path = 7,  // where the client has put the file; needs `answer`
    di_ft_bytes = 8,
    di_ft_text = 9,    // goes as bytes unless it is plain ASCII
    di_ft_again = 10,  // the file is sent once more from its start
    di_ft_control = 11,
    di_ft_acknowledged_bytes = 18,  // these wait for the client when ZORXMLACK asks for that
    di_ft_acknowledged_text = 19,
};
// The transfer's number (a new one when it is opened), 0 for an empty chunk, or -1.
int di_serv_file_trans(int transfer, di_transfer_type type, std::string_view data = {},
                       std::string* answer = nullptr);

// --- programs on the workstation ---

// The answer is 0 for a program that was waited for.
constexpr int di_task_started = 1, di_task_not_found = -1, di_task_no_directory = -2;
int di_serv_exec_task(std::span<const std::string> arguments, std::string_view directory, bool no_wait);

// --- the report viewer. a, b and c are the values of its parameters A, B and C. ---

int di_serv_start_xml_view(int transfer, int a);
int di_serv_set_xml_view_pages(int transfer, int a, int b);
// Waits for what the user wants next; a NUL follows its text where there is room.
int di_serv_end_xml_view(int transfer, std::span<char> buffer);
// What di_serv_end_xml_view gives for the viewer's request of this number, 0 to 255.
constexpr int di_viewer_request(int number) {
    return static_cast<int>(0xFFFF0000u | static_cast<unsigned>(number));
}
int di_serv_xml_print(int transfer, int a, int b, int c, std::string_view printer);
int di_serv_send_xml_pages(int transfer, int page_transfer, int first, int last);

// --- registry, files and values; client_info.h has the forms for any terminal ---

int di_serv_get_reg_val(std::string_view key, std::span<char> buffer);  // the value's length
int di_serv_set_reg_val(std::string_view key, std::string_view value);  // above 0: done
int di_serv_del_reg_val(std::string_view key);
int di_serv_file_exists(std::string_view path);

enum di_value_kind {
    di_value_installation = 1,  // a text: the client's directory
    di_value_user_view = 2,     // comes as sort and filter requests, see grid_view.h
    di_value_colour = 3,        // picked by the user, who starts from `value`
    di_value_metric = 4,        // the one with the number `value`
    di_value_view_name = 5,     // a text
};
// With a buffer the length of the text, else the number. The window may be null.
int di_serv_get_value(di_window* window, di_value_kind kind, std::span<char> buffer, int value = -1);

// --- pictures ---

// A file as the client takes it: "e," and its bytes in base64, or "f," and a path that the client can read;
// empty when there is no such file. An image is stored on the client first, unless it is there already.
// Data stands for the file's contents.
std::string di_serv_encode_file(bool image, const std::string& path, std::string_view data = {});
