// Expects a part in a text, and shows both when it isn't there.
#pragma once

#include <gtest/gtest.h>

#define EXPECT_HOLDS(text, part) EXPECT_PRED_FORMAT2(testing::IsSubstring, part, text)
