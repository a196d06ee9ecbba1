#include "lib/lib.h"

int main(int count, char** arguments) { return lib::run({arguments, arguments + count}); }
