#include "spool/form_types.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>

#include "lib/descriptor.h"
#include "lib/site/paths.h"
#include "lib/text.h"

namespace {

using form_record = std::array<std::uint8_t, form_printer_bytes + form_type_bytes>;

struct form_file {
    const std::string path = form_types_path();
    const file_descriptor opened;
    const int fd = opened.get();

    explicit form_file(bool create) : opened(path, O_RDWR | (create ? O_CREAT : 0)) {}

    form_type_status why_closed() const {
        return access(path.c_str(), F_OK) == 0 ? form_type_status::no_access : form_type_status::no_file;
    }

    // Whether the printer has a record. `place` is where it stands, or where it is to go: behind the last one
    // with a name, as anybody can make the file as long as he likes.
    bool find(std::string_view printer, form_record& record, off_t& place) const {
        constexpr off_t longest = 1 << 20;
        for (place = 0;
             place < longest && pread(fd, record.data(), record.size(), place) == std::ssize(record);
             place += record.size()) {
            const std::string_view name = get_text(std::span(record).first(form_printer_bytes));
            if (name == printer.substr(0, form_printer_bytes)) return true;
            if (name.empty()) return false;
        }
        return false;
    }
};

}  // namespace

std::string form_types_path() {
    get_talven();
    return nettalvenlib + "formtype";
}

loaded_form read_form_type(std::string_view printer, bool create) {
    const form_file file(create);
    if (file.fd < 0) return {file.why_closed(), {}};
    form_record record;
    off_t place;
    if (!file.find(printer, record, place)) return {form_type_status::done, {}};
    return {form_type_status::done, std::string(get_text(std::span(record).last(form_type_bytes)))};
}

form_type_status write_form_type(std::string_view printer, std::string_view form_type) {
    const form_file file(false);
    if (file.fd < 0) return file.why_closed();
    form_record record;
    off_t place;
    file.find(printer, record, place);
    put_text(std::span(record).first(form_printer_bytes), printer);
    put_text(std::span(record).last(form_type_bytes), recorded_form_type(form_type));
    // At the end the system gives each of two new printers a place of its own.
    if (lseek(file.fd, 0, SEEK_END) == place)
        fcntl(file.fd, F_SETFL, O_APPEND);
    else if (lseek(file.fd, place, SEEK_SET) != place)
        return form_type_status::seek_failed;
    const bool written = write(file.fd, record.data(), record.size()) == std::ssize(record);
    return written ? form_type_status::done : form_type_status::write_failed;
}
