#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// What the update host says and gives.
namespace updater {

struct BegunPackage;
struct Release {
    std::string version, notes, url, signature;
};

base::Result<Release> latest_release();  // from the first address that answers well
// The package, its signature checked. What a try has begun the next one ends.
base::Result<std::string> download(const Release& release, BegunPackage& begun);

// By the rules of semantic versions. What isn't one is never newer.
bool is_newer(std::string_view version, std::string_view than);

// key and signature: the Base64 of minisign's files.
base::Result<> verify_signature(std::string_view package, std::string_view signature, std::string_view key);

}  // namespace updater
