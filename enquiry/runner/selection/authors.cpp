#include "enquiry/runner/selection/authors.h"

#include <algorithm>
#include <sstream>
#include <vector>

#include "dbaccess/copy_rights.h"
#include "dbaccess/dbaccess.h"
#include "enquiry/runner/run.h"
#include "lib/file_contents.h"
#include "lib/file_state.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/open_to_others.h"

// The preprocessor tells of each file which one it has read: #read STATE "NAME". Others may have put another
// one there since. Nothing when it can't be told.
static std::vector<held_file> files_of_text() {
    std::vector<held_file> files;
    std::istringstream lines(file_contents(run.preprocessed).value_or(""));
    for (std::string line; std::getline(lines, line);) {
        constexpr std::string_view mark = "#read ";
        const std::size_t name = line.find('"') + 1;
        if (!line.starts_with(mark) || name == 0) continue;
        const held_file& file = files.emplace_back(line.substr(name, line.rfind('"') - name));
        if (!file.file || line.substr(mark.size(), name - mark.size() - 2) != state_of(file)) return {};
    }
    return files;
}

static bool are_users_own(const std::vector<held_file>& files) {
    return !files.empty() && std::ranges::all_of(files, [](const held_file& file) {
        return is_users_own_work(file.name) && is_users_own_work(file.path());
    });
}

bool is_users_own_enquiry() {
    return are_users_own(files_of_text());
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
    const std::vector<held_file> files = files_of_text();
    if (are_users_own(files)) return;
    file_writers authors;  // any of them could have exchanged it after it was read, or before
    bool are_known = !files.empty();
    for (const held_file& file : files)
        are_known = are_known && authors.add(file.file.get()) && authors.add_file_and_all_above(file.name);
    for (const query_object& object : enquiry.objects)
        if (!are_known || !may_all(authors, *object.file, is_changed(object) ? S_IWOTH : S_IROTH))
            fail("Others may have written this enquiry, who have no right to '" + object.layout.name + "'");
}
