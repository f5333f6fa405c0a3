// Hands a copy of the enquiry to "zorsql -bc", and picks the first error from what that prints.
#include "enquiry/builder/program/trial_run.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <sstream>
#include <vector>

#include "display/process/pager.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/model/model.h"
#include "enquiry/builder/model/writer.h"
#include "enquiry/builder/program/program.h"
#include "lib/descriptor.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/text.h"

namespace zorenq {

namespace {

// Goes at the end of its scope, with the error file that a run leaves beside it.
class enquiry_copy {
  public:
    enquiry_copy() = default;
    enquiry_copy(const enquiry_copy&) = delete;
    enquiry_copy& operator=(const enquiry_copy&) = delete;
    ~enquiry_copy() {
        if (path.empty()) return;
        ::unlink(path.c_str());
        ::unlink(change_ext(path, ".err").c_str());
    }

    bool write(const std::string& directory, std::string_view text) {
        file_descriptor file = create_tmp_file(path, directory, enquiry_extension);
        return file && write_all(file.get(), text) && file.close();
    }

    std::string path;
};

}  // namespace

// What a report includes is looked for beside the enquiry. Empty for the private directory.
static std::string directory_for_copy() {
    if (enq.format != output_format::report || enq.report.find("include") == std::string::npos) return {};
    const std::string directory = std::filesystem::path(enquiry_path).parent_path();
    return directory.empty() ? "." : directory;
}

constexpr std::string_view warning = "WARNING  ";

// Without file and line, which are those of a text that the user doesn't see.
static std::string first_report(const std::string& output, bool of_warnings) {
    const auto kinds =
        of_warnings ? std::vector{warning} : std::vector<std::string_view>{"ERROR  ", "FATAL  "};
    std::string last;
    std::istringstream lines(output);
    for (std::string line; std::getline(lines, line);) {
        for (const std::string_view kind : kinds)
            if (const std::size_t at = line.find(kind); at != line.npos) return line.substr(at + kind.size());
        if (!trimmed(line).empty()) last = trimmed(line);
    }
    return last;
}

std::optional<objection> runner_objection() {
    if (enq.objects.empty()) return std::nullopt;
    const scoped_value<std::string> without_union(enq.union_part, {});
    const std::string cant_check = text_of(builder_text::cant_check);
    enquiry_copy copy;
    if (!copy.write(directory_for_copy(), enquiry_text()))
        return objection{cant_check + ": " + std::strerror(errno)};
    std::string output;
    const bool runs = run_for_output({builder.runner, "-bc", copy.path}, output) == 0;
    if (runs && output.find(warning) == output.npos) return std::nullopt;
    const std::string report = first_report(output, runs);
    return objection{report.empty() ? cant_check : report, runs};
}

}  // namespace zorenq
