// Opens and closes the window, and lays it out for its fonts.
#include <X11/cursorfont.h>
#include <fcntl.h>
#include <poll.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstddef>
#include <cstdio>
#include <fstream>
#include <memory>
#include <thread>
#include <utility>

#include "curses/x11/x11.h"
#include "curses/x11/x_window.h"
#include "lib/descriptor.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"
#include "lib/site/local_peer.h"
#include "lib/site/paths.h"
#include "lib/text.h"

bool x_windows = false;
std::string x_disp_name;
x_terminal x_term;

constexpr int normal_lines = 24, normal_columns = 80, wide_columns = 132;

[[noreturn]] static void fail(const std::string& text) {
    std::fputs(text.c_str(), stderr);
    XCloseDisplay(x_term.display);
    std::exit(1);
}

static int screen_width() {
    return DisplayWidth(x_term.display, x_term.screen);
}
static int screen_height() {
    return DisplayHeight(x_term.display, x_term.screen);
}

// Without a name: the font that the server draws with by itself.
static font_geometry get_font_info(const std::string& name) {
    font_geometry geometry;
    if (!name.empty()) geometry.font = XLoadFont(x_term.display, name.c_str());
    const XID asked =
        geometry.font ? geometry.font : XGContextFromGC(DefaultGC(x_term.display, x_term.screen));
    XFontStruct* const info = XQueryFont(x_term.display, asked);
    if (!info) fail(text_format("Error querying X font id 0x%lx (errno=%d)\n", asked, errno));
    geometry.cell_width = std::max<int>(info->max_bounds.width, 1);
    geometry.line_height = std::max(info->ascent + info->descent, 1);
    geometry.ascent = info->ascent;
    geometry.left_bearing = std::max<int>(info->min_bounds.lbearing, 0);
    geometry.middle = geometry.line_height / 2;
    XFreeFontInfo(nullptr, info, 1);
    return geometry;
}

static void lay_out(font_geometry& font, int columns) {
    font.columns = columns;
    font.lines = normal_lines;
    font.width = font.cell_width * columns;
    font.height = font.line_height * font.lines;
    font.unit = std::max(font.line_height / 10, 1);
    font.margin = font.width + 2 <= screen_width() && font.height + 2 <= screen_height();
    font.width += 2 * font.margin;
    font.height += 2 * font.margin;
    const int line = font.height + font.unit / 2, top = line + 3 * font.unit,
              bottom = top + font.line_height + font.unit;
    if (bottom + 3 * font.unit > screen_height()) return;
    font.menu_line = line;
    font.menu_top = top;
    font.menu_bottom = bottom;
    font.height = bottom + 3 * font.unit;
}

static std::string font_name(std::string_view text) {
    constexpr std::size_t longest = 79;
    while (!text.empty() && static_cast<unsigned char>(text[0]) <= ' ') text.remove_prefix(1);
    return std::string(strip_trail(text.substr(0, longest)));
}

// ZORFONT is "normal" or "normal,wide".
static void get_fonts() {
    std::string names = environment_text("ZORFONT");
    if (names.empty()) names = environment_text("ZORXFONT");
    const std::size_t comma = names.find(',');
    const std::string wide_name = comma == names.npos ? "" : font_name(names.substr(comma + 1));
    font_geometry &normal = x_term.font0, &wide = x_term.font1;
    normal = get_font_info(font_name(names.substr(0, comma)));
    wide = wide_name.empty() ? normal : get_font_info(wide_name);
    if (normal.cell_width * normal_columns > screen_width() ||
        normal.line_height * normal_lines > screen_height())
        fail("X window will not fit on display\n");
    lay_out(normal, normal_columns);

    const int fitting = screen_width() / wide.cell_width;
    const bool can_be_wide = fitting >= (wide_name.empty() ? wide_columns : normal_columns + 1) &&
                             screen_height() / wide.line_height > normal_lines;
    LINES = WLINES = normal_lines;
    COLS = normal_columns;
    WCOLS = can_be_wide ? std::min(fitting, wide_columns) : COLS;
    lay_out(wide, WCOLS);
}

// The graphics context is made anew for each font, since none can go back to the server's own.
static void use_font(const font_geometry& font) {
    x_term.font = &font;
    if (x_term.pen) XFreeGC(x_term.display, x_term.pen);
    x_term.pen = XCreateGC(x_term.display, x_term.window, 0, nullptr);
    if (font.font) XSetFont(x_term.display, x_term.pen, font.font);
}

static void open_window() {
    Display* const display = x_term.display;
    const font_geometry& font = x_term.font0;
    int border = screen_width() / std::max(DisplayWidthMM(display, x_term.screen), 1);
    if (font.width + 2 * border > screen_width() || font.height + 2 * border > screen_height()) border = 0;
    const colour_pair& normal = x_term.colours[slot_normal];
    x_term.window =
        XCreateSimpleWindow(display, RootWindow(display, x_term.screen), (screen_width() - font.width) / 2,
                            (screen_height() - font.height) / 2, font.width, font.height, border,
                            normal.foreground, normal.background);
    // So that the window stays whole while the program computes or waits for a child.
    XSetWindowAttributes attributes{};
    attributes.backing_store = WhenMapped;
    XChangeWindowAttributes(display, x_term.window, CWBackingStore, &attributes);
    if (XWindowAttributes found; !XGetWindowAttributes(display, x_term.window, &found))
        fail(text_format("Could not create X window (error=%d)\n", errno));
    XStoreName(display, x_term.window, "T A L V E N");
    XDefineCursor(display, x_term.window, XCreateFontCursor(display, XC_arrow));
    XSelectInput(display, x_term.window,
                 KeyPressMask | KeyReleaseMask | ButtonPressMask | ButtonReleaseMask | Button1MotionMask |
                     ExposureMask | StructureNotifyMask);
    use_font(font);
    XMapRaised(display, x_term.window);
    XFlush(display);  // the first refresh may be far off
}

// Every line character is its own glyph, and nothing else is ever sent.
static void describe_terminal() {
    static terminfo_entry description;
    std::string pairs;
    for (const char letter : std::string_view("jklmnqtuvwxJKLMNQTUVWXabcdefghiABCDEFGHI`"))
        pairs.append(2, letter);
    description.text("acs") = pairs;
    description.text("sgr") = "";
    cur_term = &description;
}

static void switch_to(const font_geometry& font) {
    use_font(font);
    if (!XMoveResizeWindow(x_term.display, x_term.window, (screen_width() - font.width) / 2,
                           (screen_height() - font.height) / 2, font.width, font.height))
        return void(std::fprintf(stderr, "Error %d resizing window\n", errno));
    x_term.selection.reset();
    x_draw_all();
}

// Silences the watcher. It may outlive its window, so each window has its own.
static std::shared_ptr<std::atomic<bool>> loss_is_told;

// The library finds a lost connection only when it is called. A program that computes, sleeps or waits for a
// lock would keep its locks, and commit, with nobody there. The watcher takes no signal and reads nothing.
static void watch_connection() {
    const int connection = fcntl(ConnectionNumber(x_term.display), F_DUPFD_CLOEXEC, 0);
    if (connection < 0) return;
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    std::thread([connection, is_told = loss_is_told] {
        pollfd watched{connection, POLLRDHUP, 0};
        while (poll(&watched, 1, -1) < 0 && errno == EINTR) continue;
        if (watched.revents != 0 && !*is_told) kill(getpid(), SIGHUP);
        close(connection);
    }).detach();
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

// As with a terminal's line, the program ends in order and undoes its transaction.
void x_lose_window() {
    if (std::exchange(x_term.is_lost, true)) return;
    // Raised here even if the watcher was first: the caller counts on the signal having arrived.
    *loss_is_told = true;
    std::raise(SIGHUP);
}

// Whoever has logged in on this line, also when he works as another one now.
static std::string login_user() {
    uid_t user = 0;
    const bool is_known = static_cast<bool>(std::ifstream("/proc/self/loginuid") >> user);
    const passwd* const account = is_known ? getpwuid(user) : nullptr;
    return account ? account->pw_name : "";
}

// The port of a display that went with its session is free to every user of this host.
static bool is_rightful_display(Display* display) {
    return is_rightful_server(ConnectionNumber(display), login_user());
}

// Of a display without a host, of which the system has one name in a folder and one without.
static bool is_strangers_socket(int display) {
    const std::string path = "/tmp/.X11-unix/X" + std::to_string(display);
    for (const std::string& name : {'\0' + path, path}) {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        name.copy(address.sun_path, sizeof address.sun_path - 1);
        const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size());
        const file_descriptor caller(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
        if (connect(caller.get(), reinterpret_cast<const sockaddr*>(&address), length) == 0)
            return !is_rightful_server(caller.get(), login_user());
        if (errno == EAGAIN) return true;  // he takes no more callers
    }
    return false;
}

// There, he could keep each program waiting.
static bool is_strangers_display(const std::string& name) {
    constexpr int first_port = 6000;
    const std::size_t colon = name.rfind(':');
    if (colon == name.npos) return false;
    std::string host = name.substr(0, colon);
    const int display = leading_number(name.substr(colon + 1));
    if (host.empty() || host == "unix") return is_strangers_socket(display);
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    return only_strangers_listen(host, static_cast<std::uint16_t>(first_port + display), login_user());
}

namespace {

// Whoever listens there need not answer, and the library would wait for him without end. So a child goes
// first. It stays while this lives: some servers begin anew when their last client has left.
class first_visit {
  public:
    explicit first_visit(const std::string& display_name);
    ~first_visit();
    first_visit(const first_visit&) = delete;
    first_visit& operator=(const first_visit&) = delete;
    bool found_rightful_server() const;

  private:
    file_descriptor news;
    pid_t child = -1;
};

}  // namespace

first_visit::first_visit(const std::string& display_name) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    news = file_descriptor(ends[0]);
    const file_descriptor teller(ends[1]);
    child = fork();
    if (child != 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    XSetIOErrorHandler([](Display*) -> int { _exit(1); });  // not by way of the program's own end
    // Whoever refuses tells why, and the library would pass that on to the terminal, which obeys it.
    dup2(file_descriptor("/dev/null", O_WRONLY).get(), STDERR_FILENO);
    if (is_strangers_display(display_name)) _exit(1);
    Display* const display = XOpenDisplay(display_name.c_str());
    if (!display || !is_rightful_display(display) || write(teller.get(), "!", 1) != 1) _exit(1);
    for (;;) pause();
}

first_visit::~first_visit() {
    if (child <= 0) return;
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

bool first_visit::found_rightful_server() const {
    pollfd told{news.get(), POLLIN, 0};
    const auto has_news = [&] {
        errno = EAGAIN;
        return poll(&told, 1, 0) > 0 ? 0 : -1;
    };
    char byte;
    return child > 0 && wait_for_lock(has_news) && read(news.get(), &byte, 1) == 1;
}

int x_setup(const std::string& display_name) {
    if (x_windows) return 0;
    const first_visit visit(display_name);
    if (!visit.found_rightful_server()) return -1;
    x_term = {};
    x_term.font = &x_term.font0;
    x_term.display = XOpenDisplay(display_name.c_str());
    if (!x_term.display) return -1;
    if (!is_rightful_display(x_term.display)) {
        XCloseDisplay(std::exchange(x_term.display, nullptr));
        return -1;
    }
    loss_is_told = std::make_shared<std::atomic<bool>>(false);
    // The library's own handlers would end the process on the spot.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    XSetIOErrorHandler([](Display*) { return 0; });
    XSetIOErrorExitHandler(
        x_term.display, [](Display*, void*) { x_lose_window(); }, nullptr);
    x_term.screen = DefaultScreen(x_term.display);
    get_fonts();
    x_choose_colours();
    open_window();
    watch_connection();
    describe_terminal();
    x_windows = true;
    hooks.x_windows = [] { return x_windows; };
    x_disp_name = display_name.substr(0, 39);
    x_draw_all();
    return 0;
}

bool x_open_display() {
    const std::string name = environment_text("DISPLAY");
    return !_batched && !name.empty() && x_setup(name) == 0;
}

void x_endwin() {
    if (!std::exchange(x_windows, false)) return;
    x_term.is_lost = true;  // nothing to tell when the server goes first
    *loss_is_told = true;
    XFreeGC(x_term.display, x_term.pen);
    XCloseDisplay(x_term.display);  // takes the window with it
}

void x_make_wide() {
    if (x_windows && _can_do_wide) switch_to(x_term.font1);
}

void x_make_norm() {
    if (x_windows) switch_to(x_term.font0);
}

void x_beep() {
    if (!x_windows || x_term.is_lost) return;
    x_drop_paste();  // the rest would be refused as well, or land in the next field
    XBell(x_term.display, 0);
    XFlush(x_term.display);
}
