// The inputs of forms as strings, for the programs that edit sources.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "display/widgets/dialogs.h"

// What a field's check tells the form.
enum field_verdict { field_refused = -1, field_accepted = 0, field_missing = 1, field_changed_others = 3 };

// The text of an input field. One that is longer than the field stays whole until it is typed over. It must
// not be moved once `field` has been called.
class form_text {
  public:
    using check = std::function<int(form_text& value)>;

    explicit form_text(int width, std::string_view text = {});
    void set(std::string_view text);
    std::string text() const;
    bool is_yes() const;
    screen_field field(int row, int column, check validate = {});
    template <class Text>  // the program's enumeration of its numbered texts
    screen_field field(int row, int column, check validate, Text help) {
        screen_field entry = field(row, column, std::move(validate));
        entry.help_number = static_cast<int>(help);
        return entry;
    }

  private:
    int columns;  // one more than the field has
    std::vector<char> buffer;
    std::string whole, shown;
};

inline const char* yes_no(bool yes) {
    return yes ? "Y" : "N";
}

inline bool is_accepted(int form_result) {
    return form_result == 0 || form_result == di_key_finish;
}
