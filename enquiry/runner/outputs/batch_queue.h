// Hands an enquiry to a batch queue instead of running it.
#pragma once

#include <string>
#include <vector>

struct input_answer {
    std::string text;  // as a literal of the enquiry language would give it, without quotes
    bool is_numeric;
};

struct queued_enquiry {
    std::string name;                    // of the enquiry file
    std::string preprocessed;            // the file that the preprocessor made of it
    std::vector<std::string> arguments;  // those behind the name
    std::vector<input_answer> answers;   // one for each INPUT, in the order of the text
    bool is_debug = false;
    std::string authors{};       // who may have written it, see `authors_for_job`
    std::string display_name{};  // given with -f: the file is a temporary one, which the job can't use
};

// Asks for queue and time and runs `zorbatch` in a window. With answers, a copy of the enquiry is queued that
// has them in place of its INPUTs. Returns also when the user cancels.
void put_in_batch(const queued_enquiry& enquiry);

// The text of that copy. Answers that can't be written as literals are added to the arguments.
std::string rewrite_query(const std::string& text, const std::vector<input_answer>& answers,
                          std::vector<std::string>& arguments);
