#pragma once

#include <gtest/gtest.h>

#include <cstdlib>

// The session's, for good: nobody is there to type the password that opens it again.
inline void lock_keyring() {
    ASSERT_EQ(std::system("dbus-send --session --print-reply --dest=org.freedesktop.secrets "
                          "/org/freedesktop/secrets org.freedesktop.Secret.Service.Lock "
                          "array:objpath:/org/freedesktop/secrets/collection/login >/dev/null"),
              0);
}
