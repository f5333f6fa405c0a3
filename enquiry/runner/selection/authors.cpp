#include "enquiry/runner/selection/authors.h"

#include <algorithm>
#include <set>
#include <sstream>

#include "dbaccess/copy_rights.h"
#include "dbaccess/dbaccess.h"
#include "enquiry/runner/run.h"
#include "lib/file_contents.h"
#include "lib/file_writers.h"
#include "lib/open_to_others.h"

// The preprocessor marks each place where another file begins or goes on: # LINE "FILE"
static std::set<std::string> files_of_text() {
    std::set<std::string> files{run.filename};
    const std::optional<std::string> text = file_contents(run.preprocessed);
    if (!text) files.insert("");  // nobody's
    std::istringstream lines(text.value_or(""));
    for (std::string line; std::getline(lines, line);) {
        const std::size_t name = line.find('"') + 1;
        if (line.starts_with("# ") && name) files.insert(line.substr(name, line.rfind('"') - name));
    }
    return files;
}

bool is_users_own_enquiry() {
    return std::ranges::all_of(files_of_text(), is_users_own_work);
}

// A server's groups needn't be those of here, so its file is judged by its mode alone.
static bool may_all(const file_writers& authors, object_info& object, mode_t use) {
    if (is_local(object) || vername(object).starts_with(':')) {
        const int records = file_of_records(driver_of(object), object.o_fd);
        return records < 0 || authors.may_all(records, use);
    }
    io_answer answer;
    return get_file_status(object, answer, -1) == 0 && (answer.status.mode & (use | use << 3)) != 0;
}

void check_for_authors(bool (*is_changed)(const query_object& object)) {
    if (enquiry.statement().kind == statement_kind::select) return;
    const std::set<std::string> files = files_of_text();
    if (std::ranges::all_of(files, is_users_own_work)) return;
    file_writers authors;  // any of them could have exchanged it after it was read, or before
    bool are_known = true;
    for (const std::string& file : files) are_known = are_known && authors.add_file_and_all_above(file);
    for (const query_object& object : enquiry.objects)
        if (!are_known || !may_all(authors, *object.file, is_changed(object) ? S_IWOTH : S_IROTH))
            fail("Others may have written this enquiry, who have no right to '" + object.layout.name + "'");
}
