// The builder without its screens: rewrite_enquiry save|convert FILE... reads each enquiry and replaces it as
// the builder would. A file with errors stays and is named; those of a single file are listed too.
#include <cstdio>
#include <string_view>

#include "dbaccess/dictionary/dictionary.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/model/conversion.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/model/writer.h"
#include "lib/program_hooks.h"

int main(int count, char** arguments) {
    using namespace zorenq;
    hooks.texts = builder_texts;
    _batched = 1;  // nobody acknowledges a message
    if (count < 3 || open_dict({}, true) < 0) return 2;
    const bool converts = std::string_view(arguments[1]) == "convert";
    int status = 0;
    for (int next = 2; next < count; ++next) {
        const reading result =
            read_enquiry_file(arguments[next], count == 3 ? error_reports::listed : error_reports::none);
        const bool is_read = result == reading::statement || result == reading::empty;
        const bool is_list =
            enq.kind == statement_kind::select && enq.format == output_format::list && !enq.labels;
        const auto store = [&] {
            return converts && is_list ? convert_rpt([] { return true; }) : store_enquiry(enquiry_text());
        };
        if (!is_read || !store()) {
            std::printf("\n%s stays\n", arguments[next]);
            status = 1;
        }
    }
    close_dict();
    std::fputs("all read\n", stderr);
    return status;
}
