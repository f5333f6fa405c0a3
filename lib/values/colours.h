// Colours as programs hold them: five bits each of red, green and blue, under a bit that says it is a colour.
#pragma once

constexpr int colour_value(int red, int green, int blue) {
    constexpr int is_colour = 1 << 15;
    return is_colour | red << 10 | green << 5 | blue;
}
