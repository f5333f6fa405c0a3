// This system's indexed files.
#include "dbaccess/isam/isam.h"
#include "peers.h"

namespace {

// Flags of 0 make the number unique; name and group allow duplicates. The keys lie side by side: 0
// to 7, 8 to 19 and 20 to 23.
const is_key_desc by_number = {0, 1, {{0, 8, CHARTYPE}}};
const is_key_desc by_name = {ISDUPS, 1, {{8, 12, CHARTYPE}}};
const is_key_desc by_group = {ISDUPS, 1, {{20, 4, CHARTYPE}}};

// Owns the handle and closes it. The calls return 0 on success.
struct isam_store : store {
    int handle;
    explicit isam_store(int opened) : handle(opened) {}
    ~isam_store() override { isclose(handle); }
    bool insert(const bench_record& record) override { return iswrcurr(handle, &record) == 0; }
    // Takes the number from the record and fills in the rest.
    bool read(bench_record& record) override { return isread(handle, &record, ISEQUAL) == 0; }
    // Goes before the first record by number, so the first ISNEXT returns that one.
    bool first() override { return isstart(handle, &by_number, 0, nullptr, ISFIRST) == 0; }
    bool next(bench_record& record) override { return isread(handle, &record, ISNEXT) == 0; }
    // Changes the current record, so a read must come before it, as in the benchmark's work.
    bool rewrite(const bench_record& record) override { return isrewcurr(handle, &record) == 0; }
};

}  // namespace

std::unique_ptr<store> open_isam(const std::string& directory, bool create) {
    std::string path = directory + "/records";
    // Only the builder needs the file exclusively. It closes it, so that the open below and those
    // of other processes succeed.
    if (create) {
        int handle = isbuild(path, sizeof(bench_record), &by_number, ISINOUT + ISEXCLLOCK);
        isaddindex(handle, &by_name);
        isaddindex(handle, &by_group);
        isclose(handle);
    }
    return std::make_unique<isam_store>(isopen(path, ISINOUT + ISMANULOCK));
}
