// Who may have written an enquiry: what it changes, it changes with the rights of whoever runs it.
#pragma once

#include "enquiry/runner/query.h"

// With all that it includes; it has been preprocessed.
bool is_users_own_enquiry();

// Those who may have written it, in one word, for the job that runs a copy of the user's own. Empty when it
// is his own work.
std::string authors_for_job();

// What an enquiry changes, and copies into other files, must be open to all who may have written it. Fails
// otherwise; the objects are open.
void check_for_authors(bool (*is_changed)(const query_object& object));

// Nor does its result, whose name they choose, take the place of a file in the current folder that they could
// neither write nor remove.
void check_result_for_authors(const std::string& path);
