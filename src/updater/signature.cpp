#include <openssl/evp.h>

#include <memory>
#include <vector>

#include "base/text.h"
#include "updater/release.h"

namespace updater {

namespace {

// A key and a signature both begin with two letters for the method and the key's id.
constexpr size_t kIdAt = 2, kIdBytes = 8, kHeadBytes = kIdAt + kIdBytes, kKeyBytes = 32, kSignatureBytes = 64;
constexpr std::string_view kTrustedComment = "trusted comment: ";

const unsigned char* bytes_of(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

std::string decoded(std::string_view base64) {
    return base::base64_decode(base::trim(base64)).value_or("");
}

std::vector<std::string> lines_of(std::string_view base64) {
    const std::string file = decoded(base64);
    auto lines = base::split_lines(file);
    return {lines.begin(), lines.end()};
}

std::string blake2b(std::string_view bytes) {
    std::string digest(64, '\0');
    bool done = EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char*>(digest.data()),
                           nullptr, EVP_blake2b512(), nullptr) == 1;
    return done ? digest : "";
}

bool is_signed(std::string_view message, std::string_view signature, std::string_view key) {
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> ed25519(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, bytes_of(key), key.size()), EVP_PKEY_free);
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return ed25519 && context && !message.empty() &&
           EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, ed25519.get()) == 1 &&
           EVP_DigestVerify(context.get(), bytes_of(signature), signature.size(), bytes_of(message),
                            message.size()) == 1;
}

}  // namespace

base::Result<> verify_signature(std::string_view package, std::string_view signature_file,
                                std::string_view key_file) {
    const auto key_lines = lines_of(key_file), lines = lines_of(signature_file);
    const std::string key = key_lines.size() >= 2 ? decoded(key_lines[1]) : "";
    if (key.size() != kHeadBytes + kKeyBytes || !key.starts_with("Ed"))
        return base::fail("ключ обновлений в этой сборке не читается");
    const std::string signature = lines.size() >= 4 ? decoded(lines[1]) : "";
    if (signature.size() != kHeadBytes + kSignatureBytes || !signature.starts_with("ED") ||
        !lines[2].starts_with(kTrustedComment))
        return base::fail("подпись обновления не читается");
    if (signature.substr(kIdAt, kIdBytes) != key.substr(kIdAt, kIdBytes))
        return base::fail("обновление подписано чужим ключом");

    const std::string bare_key = key.substr(kHeadBytes), bare = signature.substr(kHeadBytes);
    if (!is_signed(blake2b(package), bare, bare_key) ||
        !is_signed(bare + lines[2].substr(kTrustedComment.size()), decoded(lines[3]), bare_key))
        return base::fail("подпись обновления не сходится — файл повреждён или подменён");
    return {};
}

}  // namespace updater
