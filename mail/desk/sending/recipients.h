// Who gets the message that is being written: the addressee that was typed or replied to, and the entries
// that are marked in `user_name_list`.
#pragma once

#include <string>
#include <string_view>

#include "mail/desk/picking/recipient_prompt.h"

// An addressee who is in the pick list is marked there instead. False, after a message, for an unknown one.
bool settle_addressee(addressee& who);

// One copy for each, also when it is tried again, unless the user has changed what he had written. False when
// any of them didn't get it.
bool deliver_to_all(const addressee& who, std::string_view text, const std::string& written);

void forget_recipients();
