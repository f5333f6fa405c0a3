// Places of values in the records of the dictionary files.
#pragma once

#include "dbaccess/dictionary_records.h"
