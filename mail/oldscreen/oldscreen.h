// The mail program's screen layer, whole. It is older than the display interface and draws with the screen
// library itself, but shares that interface's key reader, line editor, moves, lists and notices.
//
// No name here clashes with one of display/, so `using namespace oldscreen` is safe.
#pragma once

#include "mail/oldscreen/input.h"
#include "mail/oldscreen/message_line.h"
#include "mail/oldscreen/output.h"
#include "mail/oldscreen/services.h"
#include "mail/oldscreen/windows.h"
