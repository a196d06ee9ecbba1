#include <cstdio>
#include <cstdlib>

#include "lib/lib.h"

int main(int count, char** arguments) {
    int code = lib::run({arguments, arguments + count});
    // Threads may still be at work: what they use must not be torn down under them.
    std::fflush(nullptr);
    std::_Exit(code);
}
