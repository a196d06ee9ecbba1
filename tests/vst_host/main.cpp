#include "support/plugins.h"

int main(int count, char** arguments) {
    return test_or_host(count, arguments);
}
