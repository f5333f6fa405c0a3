// The viewer's searches in the pages of an XML report: "find=next,name=total,num=1000,comp=>,and,text=smith".
#pragma once

#include <optional>
#include <string>
#include <string_view>

struct xml_search_term_def {
    std::optional<std::string> elem;  // whose text is compared; none: any text may hold this one
    std::string text;
    std::optional<double> number;
    int comp;  // the outcomes that count: cmp_less, cmp_equal, cmp_greater
};

struct xml_search_req {
    enum { previous = -1, first = 0, next = 1 } direction;
    enum { one_term, both_terms, either_term } combine;
    xml_search_term_def term1, term2;
};

std::optional<xml_search_req> xml_parse_search(std::string_view request);  // nothing when it is malformed
bool xml_search_buf(const xml_search_req& request, std::string_view page);
