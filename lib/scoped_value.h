// Changes a variable until the end of the scope, also when an exception ends it.
#pragma once

#include <type_traits>
#include <utility>

template <class T>
struct scoped_value {
    T& variable;
    T before;

    explicit scoped_value(T& restored)
        : variable(restored), before(restored) {}  // whatever others make of it
    scoped_value(T& changed, std::type_identity_t<T> value)
        : variable(changed), before(std::exchange(changed, value)) {}
    ~scoped_value() { variable = before; }
    scoped_value(const scoped_value&) = delete;
    scoped_value& operator=(const scoped_value&) = delete;
};
