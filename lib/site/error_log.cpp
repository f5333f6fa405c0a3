#include "lib/site/error_log.h"

#include <fcntl.h>

#include "lib/site/paths.h"

std::string system_date_text(std::time_t time) {
    char text[32] = "\n";
    ctime_r(&time, text);
    return text;
}

void error_log::add(std::string_view program, std::string_view text) {
    std::string lines;
    if (!begun) {
        if (talvendir.empty()) get_talven();
        file = file_descriptor(talvenlib + "error.log", O_WRONLY | O_APPEND | O_CREAT);
        lines = std::string(48, '=') + "\nTIME    : " + system_date_text(std::time(nullptr)) +
                "PROGRAM : " + std::string(program) + '\n';
        begun = true;
    }
    if (file) write_all(file.get(), lines.append(text) + '\n');
}

void error_log::close() {
    file.close();
    begun = false;
}
