// Rows into files: the extract for the generators, and lines of text for other programs.
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <utility>

#include "dbaccess/layouts.h"
#include "enquiry/common/result_size.h"
#include "enquiry/runner/outputs/row_output.h"
#include "enquiry/runner/runner_texts.h"
#include "lib/file_rights.h"
#include "lib/new_file.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/terminal_text.h"
#include "lib/text.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

void file_failure(runner_text what, const std::string& name) {
    const std::string text = file_error_text(what, name);
    format_message2("%s%s", text.c_str(), note_on_obstacle(name).c_str());
    tidy_up(-1);
}

// These outputs have no widths to keep to, so a number that has outgrown its column's digits, as a large sum
// does, is written whole and not as 2.0E+9.
static std::string number_text(const std::uint8_t* field, const xtr_column& column) {
    double value = 0;
    get_val(field, column.desc, value);
    return fmt_val(value, desc_with_room(value, column.desc), column.type);
}

std::string field_text(const std::uint8_t* field, const xtr_column& column) {
    const bool is_number = is_numeric(column.desc);
    std::string text = is_number ? number_text(field, column) : fmt_fld(field, column.desc, column.type);
    if (is_number)
        text.erase(0, text.find_first_not_of(' '));
    else
        text.resize(std::max<std::size_t>(text.find_last_not_of(' ') + 1, 1), ' ');
    return text;
}

// For other programs: with the tabs that a screen or printer must not get.
static std::string plain_text(const std::uint8_t* field, const xtr_column& column) {
    const std::string_view text = strip_trail(get_text({field, column.desc}));
    return std::string(text.empty() ? " " : text);
}

namespace {

class output_file {
  public:
    // `descriptor` is what an open has just given.
    output_file(std::string path, int descriptor) : name(std::move(path)), writer(descriptor) {
        if (descriptor < 0) file_failure(runner_text::cant_create, name);
    }
    template <class Bytes>
    void write(const Bytes& bytes) {
        check(writer.write(bytes));
    }
    void flush() { check(writer.flush()); }
    void check(bool written) const {
        if (!written) file_failure(runner_text::error_writing_to, name);
    }

  private:
    std::string name;
    block_writer writer;
};

class extract_output final : public row_output {
  public:
    extract_output(const xtr_columns& columns, const std::string& name)
        : length(record_length(columns)), opened(create_for_user_alone(name)), file(name, opened.get()) {
        file.write(xtr_heading(columns, length));
    }
    void write(const std::uint8_t* row) override { file.write(const_bytes(row, row + length)); }
    void finish() override {
        file.flush();
        file.check(opened.close());
    }

  private:
    int length;
    file_descriptor opened;
    output_file file;
};

class line_maker {
  public:
    line_maker(xtr_columns visible, separated_by separator)
        : columns(std::move(visible)), with_commas(separator == separated_by::commas) {}

    std::string_view line_of(const std::uint8_t* row) {
        line.clear();
        for (const xtr_column& column : columns)
            for (int i = 0; i < column.occurs; ++i) {
                add_field(row + column.offset + i * column.length, column);
                line += with_commas ? ',' : '|';
            }
        if (!line.empty()) line.pop_back();
        return line += "\r\n";
    }

  private:
    void add_field(const std::uint8_t* field, const xtr_column& column) {
        const bool is_number = is_numeric(column.desc);
        // A decimal comma would part the number, and only English months are read everywhere.
        is_external_field = is_number && (with_commas || is_moment(column.type));
        std::string text = is_number ? field_text(field, column) : plain_text(field, column);
        if (!is_number) make_fit_for_line(text, with_commas ? '\0' : '|');
        if (!with_commas || is_number) {
            line += text;
            return;
        }
        line += '"';
        for (const char c : text) line.append(c == '"' ? 2 : 1, c);
        line += '"';
    }

    xtr_columns columns;
    bool with_commas;
    std::string line;
};

}  // namespace

// Not a member: a run that fails ends without leaving its scopes, and the unfinished file must go then too.
static named_output exported;

namespace {

class text_file_output final : public row_output {
  public:
    text_file_output(const xtr_columns& columns, separated_by separator, const std::string& name)
        : lines(columns, separator), file(name, exported.open(name) ? exported.descriptor() : -1) {}
    void write(const std::uint8_t* row) override { file.write(lines.line_of(row)); }
    void finish() override {
        file.flush();
        file.check(exported.finish());
    }

  private:
    line_maker lines;
    output_file file;
};

// Each line is written at once, for a reader that waits for it.
class filter_output final : public row_output {
  public:
    filter_output(const xtr_columns& columns, separated_by separator) : lines(columns, separator) {
        std::signal(SIGPIPE, SIG_IGN);  // when the reader goes, temporary files are still to be removed
        std::fflush(stdout);
    }
    void write(const std::uint8_t* row) override {
        const std::string_view line = lines.line_of(row);
        if (is_terminal ? write_all(STDOUT_FILENO, terminal_lines(line)) : write_all(STDOUT_FILENO, line))
            return;
        std::fprintf(stderr, "%s\n", file_error_text(runner_text::error_writing_to, "stdout").c_str());
        tidy_up(-1);
    }
    void finish() override {}

  private:
    line_maker lines;
    const bool is_terminal = isatty(STDOUT_FILENO);
};

}  // namespace

std::unique_ptr<row_output> make_xtr(const xtr_columns& columns, std::string& name) {
    if (get_tmp_name(name) != 0) file_failure(runner_text::cant_create, get_tmp_dir());
    return std::make_unique<extract_output>(columns, name);
}

std::unique_ptr<row_output> text_lines(const xtr_columns& columns, separated_by separator) {
    return std::make_unique<filter_output>(columns, separator);
}

std::string extern_file(separated_by separator, const std::string& enquiry_name) {
    std::string name(base_name(enquiry_name));
    return change_ext(name, separator == separated_by::commas ? ".prn" : ".txt");
}

std::unique_ptr<row_output> make_extern(const xtr_columns& columns, separated_by separator,
                                        const std::string& enquiry_name) {
    return std::make_unique<text_file_output>(columns, separator, extern_file(separator, enquiry_name));
}
