// Greets, so that a fresh build can be seen to work.
#include <cstdio>

int main() {
    std::puts("Hello from TALVEN");
}
