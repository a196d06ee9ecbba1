#pragma once

namespace base {

// Blocks of some MB (a page of the history, a command's reply) are taken from what was freed before.
// Otherwise the system gives each anew and clears it piece by piece, which can take longer than the work
// itself.
void reuse_freed_memory();

}  // namespace base
