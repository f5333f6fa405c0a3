// What a calculation shows as. A date and some days are a date, but two dates are so many days apart. Half a
// time is one, but an amount for each hour isn't.
#pragma once

#include "language/keywords.h"
#include "lib/values/column_type.h"

class result_type {
  public:
    explicit result_type(column_type first) : term(first), times(first == column_type::time) { note(first); }

    void add(word_id operation, column_type operand) {
        note(operand);
        const bool is_factor = operation == kw_star || operation == kw_slash || operation == kw_percent;
        has_scaled |= is_factor && (is_moment(term) || is_moment(operand));
        switch (operation) {
            case kw_plus:
            case kw_minus:
                dates += sign * counts(term);
                sign = operation == kw_plus ? 1 : -1;
                term = operand;
                has_time |= times > 0;
                times = operand == column_type::time;
                break;
            case kw_star:
            case kw_slash:
                if (counts(operand)) term = operand;
                if (operand == column_type::time) times += operation == kw_star ? 1 : -1;
                break;
            case kw_percent: term = column_type::numeric; break;
            default: *this = result_type(operand);  // what is compared starts anew
        }
    }
    column_type get() const {
        if (dates + sign * counts(term) != 0) return date;
        return other == column_type::time && !has_time && times <= 0 ? column_type::numeric : other;
    }

    // Days beside seconds make neither a date nor a moment.
    bool mixes_units() const { return has_days && has_seconds; }

    // Then days may have become seconds.
    bool has_scaled_moment() const { return has_scaled; }
    // Like a local time to which the time zone is added, as system-time - gmt.
    bool has_several_moments() const { return date_times > 1; }

    // The least that the number of days or seconds takes, which a date shows in another way.
    int digits() const {
        constexpr int of_days = 5, of_seconds = 10;
        if (date == column_type::numeric || get() != column_type::numeric) return 0;
        return has_date_and_time(date) ? of_seconds : of_days;
    }

  private:
    static bool counts(column_type type) { return type == column_type::date || has_date_and_time(type); }
    void note(column_type type) {
        if (type != column_type::numeric) (counts(type) ? date : other) = type;
        date_times += has_date_and_time(type);
        has_days |= type == column_type::date;
        has_seconds |= has_date_and_time(type) || type == column_type::time;
    }

    column_type date = column_type::numeric, other = column_type::numeric;  // the last of each
    column_type term;                                                       // the product read last
    int dates = 0, sign = 1;  // before it: those added, less those taken away
    int date_times = 0;
    int times;              // that the product multiplies, less those by which it divides
    bool has_time = false;  // before it
    bool has_days = false, has_seconds = false, has_scaled = false;
};
