#pragma once

// The round window that moves with the voice. Main thread only.
namespace dictation {

void prepare_orb();  // makes it, hidden: a new window's page comes too late for the first word
void show_orb();
void hide_orb();
void destroy_orb();

}  // namespace dictation
