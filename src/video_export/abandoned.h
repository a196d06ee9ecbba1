#pragma once

namespace video_export {

// At start: the work folder of an export that was killed may hold gigabytes.
void remove_abandoned_work();

}  // namespace video_export
