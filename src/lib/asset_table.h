#pragma once

namespace lib {

struct Asset {
    const char* path;
    const char* begin;
    const char* end;
};
extern const Asset kAssets[];  // written by assets.cmake; ends with a row without a path

}  // namespace lib
