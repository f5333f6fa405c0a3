// The data dictionary as the compiler reads it.
#pragma once

#include "dbaccess/dictionary.h"
