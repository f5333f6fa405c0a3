// Decides in which order the objects of a statement are read, by which indexes and within which limits, and
// whether that order makes the sort needless. A plan never changes the rows.
#pragma once

#include <span>

#include "enquiry/runner/query.h"

void join_objs(query_head& head);  // the files must be open

// A field that has this one's value and is known before its object is read; null without one.
const query_field* joined_field(const query_field& field, std::span<query_object* const> order);
