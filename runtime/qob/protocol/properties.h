// Lists of keys and values, as requests, replies and lib/zorapi.conf write them: a="1", b='it''s', c=bare.
// Keys are compared without regard to case, and of equal keys the first counts.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct ZorAPIProperty {
    std::string key, value;  // neither is empty, and the value has its quotes single

    bool operator==(const ZorAPIProperty&) const = default;
};
using ZorAPIProperties = std::vector<ZorAPIProperty>;

// Items without a key or a value are left out.
void ZorAPIProperties_AddElementsFromString(ZorAPIProperties& list, std::string_view text);
void ZorAPIProperties_AddElementByKeyValue(ZorAPIProperties& list, std::string_view key,
                                           std::string_view value);
std::string ZorAPIProperties_GetPropertyValue(const ZorAPIProperties& list,
                                              std::string_view key);  // or empty
std::string ZorAPIProperties_ToString(const ZorAPIProperties& list, std::string_view separator);

std::string ZorAPIProperty_SetIndexOfKey(std::string_view name, std::size_t index);  // name[index]
std::string_view ZorAPIProperty_NormalizeKey(std::string_view key);                  // without its index

// --- what all these text forms are made of

bool same_word(std::string_view a, std::string_view b);  // but for the case of the letters A to Z
std::string in_double_quotes(std::string_view value);    // double ones, doubled inside

// These take from the front of `text`.
void skip_blanks(std::string_view& text);
bool take_character(std::string_view& text, char wanted);
std::string_view take_until(std::string_view& text, std::string_view stops);

// What stands between the bracket that `text` begins with and its match. None when there is no match.
std::optional<std::string_view> embraced(std::string_view text, char open, char close);
