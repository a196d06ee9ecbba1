#pragma once

namespace platform::native {

// Screen readers hear each key before its window, and may keep it. GTK lets the whole program wait for their
// answer; but a reader may wait for a page just then, and the page for this program: all stood still until
// one gave up, up to 10 s after the start. Here only the key waits. Called after GTK's start; the
// limit is GTK's own.
void let_only_keys_wait_for_readers(int milliseconds = 500);

}  // namespace platform::native
