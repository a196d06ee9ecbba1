#include "whisper_onnx/credits.h"

#include <algorithm>

#include "base/text.h"

namespace whisper_onnx {

bool is_credit(std::string_view text) {
    static constexpr std::string_view kParts[] = {"субтитр",
                                                  "корректор",
                                                  "продолжение следует",
                                                  "спасибо за просмотр",
                                                  "спасибо за внимание",
                                                  "подписывайтесь",
                                                  "ставьте лайк",
                                                  "музыка",
                                                  "субтитри",
                                                  "дякую за перегляд",
                                                  "subtitle",
                                                  "transcribed by",
                                                  "captioning",
                                                  "amara.org",
                                                  "thank you for watching",
                                                  "thanks for watching",
                                                  "subscribe",
                                                  "untertitel",
                                                  "vielen dank fürs zuschauen",
                                                  "subtítulos",
                                                  "gracias por ver",
                                                  "suscríbete",
                                                  "sous-titr",
                                                  "merci d'avoir regardé",
                                                  "sottotitoli",
                                                  "legendas",
                                                  "napisy",
                                                  "altyazı"};
    const std::string small = base::lower(text);
    return std::ranges::any_of(kParts, [&](std::string_view part) { return small.contains(part); });
}

}  // namespace whisper_onnx
