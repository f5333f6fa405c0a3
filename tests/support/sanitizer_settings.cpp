// Every program of the sanitizer build has these settings, however it is started.
#include <fcntl.h>
#include <link.h>
#include <sanitizer/lsan_interface.h>
#include <unistd.h>

#include <cstdint>

// A finding ends it with 99, which no program gives by itself. Undefined behaviour runs into an illegal
// instruction, so a report "ILL" means that: its first line of the stack is the place. No handler of the
// program may take that signal.
// Most of a short run's time goes into pages that it touches first. Wide red zones put the small blocks into
// few size classes, each of which has pages of its own. And to note how the program came to ask for each
// block would touch pages all over a large table: ASAN_OPTIONS=malloc_context_size=30 does it. The search for
// leaks needs 2.
extern "C" const char* __asan_default_options();
extern "C" const char* __asan_default_options() {
    return "exitcode=99:handle_sigill=2:detect_stack_use_after_return=0:malloc_context_size=2:redzone=256";
}

// The search for leaks would read all global variables: megabytes that were never touched, most of them the
// sanitizer's own tables. That costs more than most programs do in a test. Such pages hold no pointer to
// allocated memory, so the search starts from a copy of what the other pages hold.
extern "C" const char* __lsan_default_options();
extern "C" const char* __lsan_default_options() {
    return "use_globals=0";
}

using word = std::uintptr_t;

constexpr std::uint64_t present_or_swapped = 3ULL << 62;  // in an entry of the page map
constexpr std::uint64_t as_in_its_file = 1ULL << 61;
constexpr word entries_per_read = 512;

constexpr std::size_t most_roots = 1 << 20;
static word roots[most_roots];
static std::size_t root_count;

[[gnu::no_sanitize_address]] static void take_roots(word from, word to) {
    if (root_count + (to - from) / sizeof(word) > most_roots)
        return __lsan_register_root_region(reinterpret_cast<void*>(from), to - from);
    for (; from + sizeof(word) <= to; from += sizeof(word)) {
        const word value = *reinterpret_cast<const word*>(from);
        const bool is_copy = from - reinterpret_cast<word>(roots) < sizeof roots;
        if (value > UINT32_MAX && !is_copy) roots[root_count++] = value;  // the heap lies far above
    }
}

// Without a page map all pages count as written.
static void take_written_pages(int page_map, word begin, word end) {
    const auto size = static_cast<word>(getpagesize());
    std::uint64_t entries[entries_per_read];
    bool known = false;
    for (word page = begin / size, at = 0; page * size < end; ++page, at = (at + 1) % entries_per_read) {
        if (at == 0)
            known = pread(page_map, entries, sizeof entries, static_cast<off_t>(page * sizeof *entries)) ==
                    sizeof entries;
        if (!known || ((entries[at] & present_or_swapped) && !(entries[at] & as_in_its_file)))
            take_roots(page * size, (page + 1) * size);
    }
}

static int take_object(dl_phdr_info* object, std::size_t, void* page_map) {
    for (int number = 0; number < object->dlpi_phnum; ++number) {
        const auto& segment = object->dlpi_phdr[number];
        const word begin = object->dlpi_addr + segment.p_vaddr;
        if (segment.p_type == PT_LOAD && (segment.p_flags & PF_W))
            take_written_pages(*static_cast<int*>(page_map), begin, begin + segment.p_memsz);
    }
    return 0;
}

// Runs behind all other destructors of the program, and before the search.
[[gnu::destructor(101)]] static void gather_roots() {
    int page_map = open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC);
    dl_iterate_phdr(take_object, &page_map);
    if (page_map >= 0) close(page_map);
    __lsan_register_root_region(roots, root_count * sizeof(word));
}
