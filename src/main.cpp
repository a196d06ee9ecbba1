#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "lib/lib.h"

int main(int count, char** arguments) {
    std::vector<std::string> given(arguments, arguments + count);
    // Other accounts can read them for as long as the program runs, the names of opened files among them.
    for (int i = 1; i < count; ++i)
        if (arguments[i][0] != '-') std::memset(arguments[i], 0, std::strlen(arguments[i]));
    int code = lib::run(std::move(given));
    // Threads may still be at work: what they use must not be torn down under them.
    std::fflush(nullptr);
    std::_Exit(code);
}
