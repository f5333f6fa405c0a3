// The screens that both programs draw: a form, a menu over it, a list. Each key does one step.
#pragma once

#include <string>

constexpr int form_fields = 18, record_fields = 10, list_lines = 16, menu_entries = 8;
constexpr int value_width = 20;

constexpr const char* labels[form_fields] = {
    "Customer", "Name",    "Street",  "Town",     "Postcode", "Country", "Telephone", "Contact", "Group",
    "Terms",    "Balance", "Ordered", "Invoiced", "Discount", "Region",  "Agent",     "Opened",  "Remarks"};
constexpr const char* entries[menu_entries] = {"Orders", "Invoices", "Payments", "Letters",
                                               "Prices", "Delivery", "History",  "Return"};

struct screen_place {
    int row, col;
};
constexpr screen_place label_place(int field) {
    return {2 + field % 9 * 2, field < 9 ? 2 : 42};
}
constexpr screen_place value_place(int field) {
    return {label_place(field).row, label_place(field).col + 11};
}

inline std::string value(int field, int record) {
    static const char* const words[] = {"Smith & Sons",  "12 High Street", "Northampton", "Blackwell",
                                        "0171 946 0231", "30 days net",    "1,250.00",    "A. Carpenter"};
    return words[(field * 3 + record * 5) % 8];
}

inline std::string list_line(int item) {
    return std::to_string(10001 + item) + "  " + value(item, 1) +
           std::string(16 - value(item, 1).size(), ' ') + std::to_string(100 + item * 7 % 90) + ".50";
}

// Rows 3 to 18 hold the list; the menu's frame begins at row 5, column 25.
constexpr screen_place list_place{3, 10}, menu_place{6, 26};
constexpr int menu_width = 14;
