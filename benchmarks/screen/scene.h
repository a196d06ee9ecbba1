#pragma once

namespace scene {

inline constexpr int kWidth = 1920, kHeight = 1080;
inline constexpr int kCell = 64, kCells = 12;  // of the top row; the last one flashes

}  // namespace scene
