// Rows into the cells of the spreadsheet program on the user's workstation, through the client's DDE calls.
#include <algorithm>
#include <array>
#include <chrono>
#include <thread>
#include <utility>

#include "display/client/client_info.h"
#include "display/client/services.h"
#include "enquiry/runner/outputs/row_output.h"
#include "enquiry/runner/runner_texts.h"
#include "language/compile_messages.h"
#include "lib/ascii.h"
#include "lib/text.h"

constexpr std::string_view application = "Excel", new_workbook = "[NEW(5)]";

static std::string registry_value(const std::string& key) {
    std::array<char, 512> value{};
    const int length = di_get_reg_val("/hkey_classes_root/" + key, value);
    return {value.data(), static_cast<std::size_t>(std::max(length, 0))};
}

// A cell takes what it gets as if it were typed. A name that somebody has stored must not become a formula
// there, which could start programs or fetch what is elsewhere, nor go on in the next cell.
static std::string cell_text(std::string text) {
    std::ranges::replace_if(text, is_below_blank, ' ');
    const std::string_view typed = trimmed(text);
    const bool is_formula = typed.starts_with('=') ||
                            (typed.find_first_of("+-@") == 0 && typed.find_first_of("(|!") != typed.npos);
    return is_formula ? '\'' + text : text;
}

// The program that opens workbooks, in quotes and without its options. Empty when it is another one.
static std::string spreadsheet_program() {
    constexpr std::string_view file = "excel.exe";
    const std::string kind = registry_value(".xls");
    if (kind.empty()) return {};
    std::string command(trimmed(registry_value(kind + "/shell/open/command")));
    map2lower(command);
    const std::size_t at = command.find(file);
    if (at == std::string::npos) return {};
    command.resize(at + file.size());
    return (command.starts_with('"') ? "" : "\"") + command + '"';
}

static row_output* open_spreadsheet;

namespace {

class spreadsheet_output final : public row_output {
  public:
    spreadsheet_output(xtr_columns visible, const std::string& sheet_name) : columns(std::move(visible)) {
        open_spreadsheet = this;
        if (!can_dde())
            complain(runner_text::no_dde);
        else if (open_system())
            use_running_program(sheet_name);
        else
            start_program(sheet_name);
    }
    ~spreadsheet_output() override { finish(); }
    spreadsheet_output(const spreadsheet_output&) = delete;
    spreadsheet_output& operator=(const spreadsheet_output&) = delete;

    void write(const std::uint8_t* row) override {
        if (!excel_id) return;
        ++row_number;
        int cell = 0;
        for (const xtr_column& column : columns)
            for (int i = 0; i < column.occurs; ++i)
                dde_poke(excel_id, text_format("r%dc%d", row_number, ++cell),
                         cell_text(field_text(row + column.offset + i * column.length, column)));
    }

    void finish() override {
        open_spreadsheet = nullptr;
        if (excel_id) {
            dde_execute(excel_id, "[APP.MAXIMIZE()]");
            dde_terminate(std::exchange(excel_id, 0));
        }
        if (system_id) dde_terminate(std::exchange(system_id, 0));
    }

  private:
    // The run goes on without the sheet, but not to a good end.
    static void complain(runner_text text) {
        message_str(text_of(text));
        errflg = -1;
    }

    bool open_system() { return (system_id = dde_initiate(application, "System")) != 0; }
    bool tell_system(std::string_view command) const { return dde_execute(system_id, command) != 0; }

    bool open_sheet() {
        excel_id = dde_initiate(application, "Sheet1");
        if (excel_id) dde_execute(excel_id, "[app.minimize()]");
        return excel_id != 0;
    }

    void use_running_program(const std::string& name) {
        const bool found =
            !name.empty() && (tell_system("[ACTIVATE(\"" + name.substr(name.rfind('\\') + 1) + "\")]") ||
                              tell_system("[OPEN?(\"" + name + "\")]"));
        if (!(found || tell_system(new_workbook)) || !open_sheet()) complain(runner_text::open_the_sheet);
    }

    bool wait_for_program() {
        constexpr int attempts = 6;
        for (int attempt = 0; attempt < attempts; ++attempt) {
            std::this_thread::sleep_for(std::chrono::seconds(2));
            if (open_system()) return true;
        }
        return false;
    }

    void start_program(const std::string& name) {
        std::vector<std::string> task{spreadsheet_program()};
        if (!name.empty()) task.push_back('"' + name + '"');
        if (task[0].empty() || di_serv_exec_task(task, {}, true) < 0 || !wait_for_program())
            return complain(runner_text::cant_start_spreadsheet);
        if (open_sheet()) return;
        tell_system(new_workbook);
        if (!open_sheet()) complain(runner_text::open_the_sheet);
    }

    xtr_columns columns;
    int system_id = 0, excel_id = 0;  // the conversations
    int row_number = 0;
};

}  // namespace

void close_excel() {
    if (open_spreadsheet) open_spreadsheet->finish();
}

std::unique_ptr<row_output> initiate_excel(const xtr_columns& columns, const std::string& sheet_name) {
    return std::make_unique<spreadsheet_output>(columns, sheet_name);
}
