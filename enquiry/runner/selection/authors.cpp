/*
 * Works out who could have written the text of an enquiry and ends the run when these people lack
 * the rights that its statement would use. The files of the text come from the marks in the
 * preprocessed copy, unless -a has already named the authors. find_authors turns them into one of
 * three answers: the user's own work, the work of known others, or that of others who can't be
 * told. Both checks let the first pass, compare the second with the rights on the files concerned,
 * and refuse the third. Nothing is kept between calls, so the preprocessed file must still be
 * there whenever one is made.
 */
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
#include "lib/site/paths.h"

// The preprocessor tells of each file which one it has read: #read STATE "NAME". Others may have put another
// one there since. Nothing when it can't be told.
static std::vector<held_file> files_of_text() {
    std::vector<held_file> files;
    std::istringstream lines(file_contents(run.preprocessed).value_or(""));
    for (std::string line; std::getline(lines, line);) {
        constexpr std::string_view mark = "#read ";
        // Without a quote find() gives npos, and adding 1 makes that 0, which the next line tests.
        const std::size_t name = line.find('"') + 1;
        if (!line.starts_with(mark) || name == 0) continue;
        // In `#read 12:7 "a.zor"` the name begins at 12 and the state is the 4 characters from 6
        // on. The name runs to the last quote, so it may contain quotes itself.
        const held_file& file = files.emplace_back(line.substr(name, line.rfind('"') - name));
        // One file that is gone or has changed voids the whole list, for the rest would not
        // account for all of the text.
        if (!file.file || line.substr(mark.size(), name - mark.size() - 2) != state_of(file)) return {};
    }
    return files;
}

namespace {

struct enquiry_authors {
    // These are the answers for an enquiry of which nothing can be told; find_authors changes them
    // on evidence alone.
    bool are_others = true, are_known = false;
    file_writers people{file_writers::ever};
};

}  // namespace

static bool are_users_own(const std::vector<held_file>& files) {
    // all_of is true for an empty list, which here means that the files are unknown, so that is
    // tested first.
    return !files.empty() && std::ranges::all_of(files, [](const held_file& file) {
        return is_users_own_work(file.name) && is_users_own_work(file.path());
    });
}

// Any of them could have exchanged it after it was read, or before.
static bool add_authors(const std::vector<held_file>& files, file_writers& authors) {
    // The writers are collected as a side effect. When a file fails the set is incomplete, and the
    // caller must not use it, which `are_known` tells.
    return !files.empty() && std::ranges::all_of(files, [&authors](const held_file& file) {
        return authors.add(file.file.get()) && authors.add_file_and_all_above(file.name);
    });
}

static enquiry_authors find_authors() {
    enquiry_authors found;
    // A run given -a works on a copy, so its files aren't examined; the authors count as others
    // even if the text can't be read.
    if (!run.authors.empty()) {
        found.are_known = found.people.add_text(run.authors);
        return found;
    }
    const std::vector<held_file> files = files_of_text();
    found.are_others = !are_users_own(files);
    if (found.are_others) found.are_known = add_authors(files, found.people);
    return found;
}

bool is_users_own_enquiry() {
    return !find_authors().are_others;
}

std::string authors_for_job() {
    const enquiry_authors found = find_authors();
    // "?" stands for others who can't be told, so that they aren't taken for the empty word of the
    // user's own work.
    return !found.are_others ? "" : found.are_known ? found.people.text() : "?";
}

// A server's groups needn't be those of here, so its file is judged by its mode alone.
static bool may_all(const file_writers& authors, object_info& object, mode_t use) {
    if (is_local(object) || vername(object).starts_with(':')) {
        const int records = file_of_records(driver_of(object), object.o_fd);
        return records < 0 || authors.may_all(records, use);
    }
    io_answer answer;
    // Shifting by 3 adds the same right for the group: S_IWOTH becomes 0022, so mode 0664 passes
    // and 0644 doesn't.
    return get_file_status(object, answer, -1) == 0 && (answer.status.mode & (use | use << 3)) != 0;
}

void check_for_authors(bool (*is_changed)(const query_object& object)) {
    if (enquiry.statement().kind == statement_kind::select) return;
    const enquiry_authors authors = find_authors();
    if (!authors.are_others) return;
    // A changed object must be open to the authors for writing, the others for reading, because
    // what is read can end up in the changed records.
    for (const query_object& object : enquiry.objects)
        if (!authors.are_known ||
            !may_all(authors.people, *object.file, is_changed(object) ? S_IWOTH : S_IROTH))
            fail("Others may have written this enquiry, who have no right to '" + object.layout.name + "'");
}

// Where the programs come from, whoever writes there can do all that their users can.
static bool may_write_programs(const file_writers& authors) {
    std::istringstream folders(environment_text("ZORPATH"));
    // An empty entry or a folder that doesn't open is passed over; a single one that the authors
    // may write is enough.
    for (std::string folder; std::getline(folders, folder, ':');)
        if (const file_descriptor opened(folder, O_PATH | O_DIRECTORY);
            opened && authors.may_all_write(opened.get()))
            return true;
    return false;
}

void check_result_for_authors(const std::string& path) {
    const file_descriptor file(path, O_PATH), folder(".", O_PATH);
    struct stat place {};
    if (!file || fstat(folder.get(), &place) != 0) return;
    const enquiry_authors authors = find_authors();
    if (!authors.are_others) return;
    // In a folder with the sticky bit, such as one of mode 1777, the right to write there doesn't
    // include removing the files of others.
    const bool may_remove = !(place.st_mode & S_ISVTX) && authors.people.may_all_write(folder.get());
    if (!authors.are_known ||
        !(may_remove || authors.people.may_all_write(file.get()) || may_write_programs(authors.people)))
        fail("'" + path + "' is there, and others may have written this enquiry, who have no right to it");
}
