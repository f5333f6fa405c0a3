// The arithmetic of the desk calculator: one accumulator, and operators applied in the order typed.
#pragma once

#include <string>

class calculator {
  public:
    static constexpr int display_width = 20;

    void press(char key);  // a digit, '.' or one of + - * / =; anything else is ignored
    void rub_out();        // the entry's last character
    const std::string& display() const { return shown; }

  private:
    void enter(char key);
    void apply_pending();

    long double accumulator = 0;  // a double would show the cents of larger amounts a little off
    std::string entry, shown;
    char pending = '=';
    bool new_entry = true;
};
