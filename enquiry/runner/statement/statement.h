// Compiles the statement of an enquiry into `enquiry`.
#pragma once

#include <vector>

#include "enquiry/runner/outputs/batch_queue.h"

// Reads the opened source. The dictionaries must be open; errors show in `errflg`.
void parse_enquiry();

// Asks for every INPUT and puts the values into the statement. Ends the program when the user cancels.
std::vector<input_answer> ask_inputs();
