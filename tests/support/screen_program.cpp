/*
 * Gives each object a folder of its own, with room for data and temporary files, and lets a shell
 * line make an installation of it. Compiling, batch runs and loading the sample all go through one
 * shell call, which throws the output when a command fails; an interactive program starts on a
 * terminal instead. Both ways use the same environment, so the paths must be set before the first
 * command. The destructor removes the folder.
 */
#include "tests/support/screen_program.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>

namespace fs = std::filesystem;

screen_program::screen_program()
    : screen_program(fs::temp_directory_path(),
                     "ln -s '" built_installation "/bin' '" built_installation
                     "/terminfo' \"$TALVEN\" && " configuration_script " \"$TALVEN\"") {}

screen_program::screen_program(const fs::path& parent, const std::string& installing) {
    std::string name = parent / "screensXXXXXX";
    if (!mkdtemp(name.data())) throw std::runtime_error("no temporary directory");
    installation = name;
    directory = installation / "data";
    temporaries = installation / "tmp";
    fs::create_directory(directory);
    fs::create_directory(temporaries);
    run(installing);
}

screen_program::~screen_program() {
    std::error_code ignored;
    fs::remove_all(installation, ignored);
}

std::map<std::string, std::string> screen_program::environment() const {
    return {{"TALVEN", installation}, {"TMPDIR", temporaries}};
}

std::string screen_program::run(const std::string& command) const {
    std::string line = "cd '" + directory.string() + "'";
    for (const auto& [name, value] : environment()) line += "; export " + name + "='" + value + "'";
    // The braces let the redirections cover a command of several parts, and reading from /dev/null
    // keeps it from waiting for input.
    line += "; PATH=\"$TALVEN/bin:$PATH\"; { " + command + "; } < /dev/null 2>&1";
    std::FILE* const pipe = popen(line.c_str(), "r");
    if (!pipe) throw std::runtime_error("can't run " + command);
    std::string output;
    for (int byte; (byte = std::fgetc(pipe)) != EOF;) output += static_cast<char>(byte);
    if (pclose(pipe) != 0) throw std::runtime_error(command + " failed:\n" + output);
    return output;
}

void screen_program::write_file(const std::string& name, const std::string& content) const {
    std::ofstream(directory / name) << content;
}

void screen_program::load_sample() const {
    run("cp -p '" loaded_sample "'/* .");
}

void screen_program::compile(const std::string& name, const std::string& source, const std::string& options) {
    write_file(name + ".spl", source + "\n");
    run("zorcmp -l " + options + " " + name);
}

std::string screen_program::run_batch(const std::string& name) const {
    // The status that counts is that of sed, so a program that ends with an error still gives its
    // messages.
    return run("zorspl -b 0 " + name + " > batch.out 2>&1; sed -e 's/ *$//' -e '/^$/d' batch.out");
}

terminal screen_program::start(const std::string& name, terminal_options options) const {
    // merge keeps entries that are already there, so the caller's variables win.
    options.environment.merge(environment());
    return terminal({"env", "-C", directory, installation / "bin/zorspl", name}, options);
}
