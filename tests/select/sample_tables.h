// A small random database: tables with few different values, so that conditions and joins find something,
// in every kind of storage and with every kind of key.
#pragma once

#include <algorithm>
#include <random>
#include <string>
#include <vector>

// The same numbers from the same seed with every library.
struct dice {
    std::mt19937 engine;

    explicit dice(unsigned seed) : engine(seed) {}
    int between(int lowest, int highest) {
        return lowest + static_cast<int>(engine() % (highest - lowest + 1));
    }
    bool one_in(int chances) { return between(1, chances) == 1; }
    template <class List>
    const auto& pick(const List& list) {
        return list[between(0, static_cast<int>(std::size(list)) - 1)];
    }
    // So many different members, or all if there are fewer.
    template <class T>
    std::vector<T> some(std::vector<T> list, int count) {
        const int size = static_cast<int>(list.size());
        for (int i = 0; i < size; i++) std::swap(list[i], list[between(i, size - 1)]);
        list.resize(std::min(count, size));
        return list;
    }
};

struct sample_column {
    std::string name;
    char type;  // the letter of the field's type: A text; N, Z, P or F number
    int size;   // characters or integer digits
    int decimals = 0;
    bool is_signed = false;

    bool is_text() const { return type == 'A'; }
};

struct sample_key {
    struct part {
        int column;
        bool descending;
        bool operator==(const part&) const = default;
    };
    std::vector<part> parts;
    bool unique;
};

// The first column identifies a row. The last one, "tie", is in every table; all other names occur once.
struct sample_table {
    std::string name;
    char file_type;  // I indexed, M memory, S sequential
    std::vector<sample_column> columns = {};
    std::vector<sample_key> keys = {};
    std::vector<std::vector<std::string>> rows = {};  // literals, the same in the 4GL and in SQL
};

using sample_tables = std::vector<sample_table>;
sample_tables make_sample_tables(dice& random);

std::string random_text(dice& random, int longest);  // of few letters, without quotes; may be empty
std::string quoted(const std::string& text);
std::string joined(const std::vector<std::string>& words, const std::string& between);

// 4GL source: the tables as objects, and a procedure "fill-tables" that writes their rows.
std::string object_definitions(const sample_tables& tables);
std::string fill_procedure(const sample_tables& tables);
