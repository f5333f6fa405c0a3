// Blocks of statements inside statements, and the jumps that lead behind them.
#pragma once

#include <initializer_list>

#include "compiler/compiler.h"
#include "language/scanner.h"

// Compiles statements until one of these words or one that starts a program unit; that word stays current.
void statements_until(std::initializer_list<word_id> ends);
// The same as a branch. What it locks holds behind it only if every branch does the same.
void branch(std::initializer_list<word_id> ends);
// As `statements_until`, in a chain of its own, which it returns. Nothing behind the block counts as
// unreached because of it.
code_link block_chain(std::initializer_list<word_id> ends);

// Consumes the word that ends a block. Another word is an error and stays current.
bool close_block(std::initializer_list<word_id> ends, std::string_view missing);

// Consumes an optional word; any other stays for the next getword.
bool skip_word(word_id optional);

// Depths that last as long as the block statement.
struct conditional_code {
    const code_link inputs_before = compiling.procaccept;
    const int loops, jumps;  // how much deeper the statement's blocks are

    explicit conditional_code(int more_loops = 0, int more_jumps = 0) : loops(more_loops), jumps(more_jumps) {
        compiling.in_if++;
        compiling.in_loop += loops;
        compiling.no_jump += jumps;
    }
    ~conditional_code() {
        compiling.in_if--;
        compiling.in_loop -= loops;
        compiling.no_jump -= jumps;
        end_branch();
    }
    conditional_code(const conditional_code&) = delete;
    // An input inside a branch is not the previous one of what follows.
    void end_branch() const { compiling.procaccept = inputs_before; }
};

// Jumps whose common target is still to come, linked through their targets.
class pending_jumps {
  public:
    code_link add();  // emits one more
    void settle();    // they go on behind the chain's latest operation

  private:
    code_link last = 0;
};
