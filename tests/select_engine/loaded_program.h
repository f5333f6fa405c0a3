// Compiles a source in a folder of its own and makes it the current program, without running it.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "tests/support/test_program.h"

// Behind it, because these declare globals with common names.
#include "runtime/program/program_state.h"
#include "runtime/program/table_loader.h"
#include "runtime/select/select.h"
#include "runtime/select_hooks.h"
#include "tests/support/file_text.h"

// Each source is compiled once.
inline const std::string& compiled(const std::string& source) {
    // The key is the whole source text and the map lasts as long as the process, so tests that
    // build the same text share one compilation.
    static std::map<std::string, std::string> tables;
    if (tables.contains(source)) return tables[source];
    std::ofstream("test.spl") << source;
    setenv("TALVEN", built_installation, 1);
    // A failed compilation prints what the compiler said, and the ! turns the success of cat into
    // a failure, so the status is 0 only if zorcmp itself succeeded.
    if (std::system(built_installation "/bin/zorcmp -lnw test > said 2>&1 < /dev/null || ! cat said") != 0)
        throw std::runtime_error("not compiled: " + source);
    return tables[source] = file_text("test.op6");
}

struct loaded_program {
    temporary_directory folder;
    main_program main;

    // Every object gets an empty file.
    explicit loaded_program(const std::string& source) {
        // A source met before comes out of the map and leaves no table in this folder, so the file
        // is written here either way.
        std::ofstream("test.op6") << compiled(source);
        hooks.miscerror = throw_text;
        hooks.ioerror = throw_ioerror;
        use_network = 0;
        // The hooks are global: without this, those set by an earlier test would still be called
        // here.
        sel_hooks = {};
        install_select_hooks();
        main.main = &main;
        main.image = read_image(std::filesystem::absolute("test.op6"));
        view_table(main.image->bytes, main.table);
        main.data.fill(main.table.data, main.table.data_length);
        main.db.table = &main.table;
        main.db.data = main.data.data();
        load_objects(main.db);
        main.copies.resize(main.db.objects.size());
        db_programs.push_back(&main.db);
        set_prg_ptrs(&main);
        for (object_info& each : main.db.objects) open_file(each, std::nullopt, open_create_missing);
    }
    ~loaded_program() {
        // The selects end while their files are still open. Then db_programs is emptied, since it
        // holds the address of main.db, which is destroyed right after this body.
        sel_finish_all();
        close_all(true);
        db_programs.clear();
        db_current = nullptr;
    }

    std::uint32_t screen_select() const { return main.table.header(op_header::h_selects); }
    object_info& object(std::string_view name) {
        return *std::ranges::find(main.db.objects, name, [](const auto& each) { return each.layout.name; });
    }
};
