#pragma once

void _show_head();  // one of the entry points for native debuggers; the others need no declaration
