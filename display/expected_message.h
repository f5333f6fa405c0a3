// Where a message comes that nobody expects, what was typed ahead is dropped.
#pragma once

extern bool message_is_expected;  // keys that were typed ahead may be meant for it
