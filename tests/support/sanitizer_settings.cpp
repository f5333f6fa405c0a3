// Every program of the sanitizer build has these settings, however it is started.
//
// A finding ends it with 99, which no program gives by itself. Undefined behaviour runs into an illegal
// instruction, so a report "ILL" means that: its first line of the stack is the place. No handler of the
// program may take that signal.
extern "C" const char* __asan_default_options() {
    return "exitcode=99:handle_sigill=2:detect_stack_use_after_return=0";
}
