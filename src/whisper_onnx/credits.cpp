#include "whisper_onnx/credits.h"

#include <algorithm>

#include "base/text.h"

namespace whisper_onnx {

bool is_credit(std::string_view text) {
    constexpr std::ptrdiff_t kMostWords = 7;  // "Редактор субтитров … Корректор …" has five
    // Also what people talk about: then they say more than "Спокойная музыка".
    constexpr std::string_view kNotes[] = {"музыка", "корректор"};
    constexpr std::ptrdiff_t kWordsOfNote = 2;
    static constexpr std::string_view kParts[] = {"субтитр",
                                                  "продолжение следует",
                                                  "спасибо за просмотр",
                                                  "спасибо за внимание",
                                                  "подписывайтесь",
                                                  "ставьте лайк",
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
    const std::string small = base::lower(base::trim(text));
    const std::ptrdiff_t words = std::ranges::count(small, ' ') + 1;
    auto is_in_text = [&](std::string_view part) { return small.contains(part); };
    return (words <= kMostWords && std::ranges::any_of(kParts, is_in_text)) ||
           (words <= kWordsOfNote && std::ranges::any_of(kNotes, is_in_text));
}

}  // namespace whisper_onnx
