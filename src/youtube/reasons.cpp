#include "youtube/reasons.h"

#include "base/log.h"
#include "base/text.h"

namespace youtube {

namespace {

constexpr const char* kTooOld =
    "yt-dlp на этом компьютере слишком старый для этого сайта, а свежий не скачался — проверьте интернет и "
    "попробуйте ещё раз";
constexpr const char* kLogin =
    "сайт отдаёт эту запись только после входа — скачайте файл в браузере и добавьте его сюда";
constexpr const char* kRefused =
    "сайт отказал в доступе — если в браузере запись открывается, скачайте файл там и добавьте его сюда";
constexpr const char* kGone = "этой записи на сайте больше нет";
constexpr const char* kCountry =
    "сайт не показывает эту запись в вашей стране — если у вас есть сам файл, добавьте его сюда";
constexpr const char* kNotYet = "эфир ещё не начался — добавьте ссылку, когда он закончится";
constexpr const char* kMembers =
    "эту запись отдают только платным подписчикам — если у вас есть сам файл, добавьте его сюда";
constexpr const char* kEmpty = "файл по этой ссылке пустой — проверьте адрес";
constexpr const char* kCut =
    "сайт оборвал связь — проверьте, открывается ли он в браузере, и попробуйте ещё раз";
constexpr const char* kUnreachable = "нет связи с сайтом — проверьте интернет и адрес";
constexpr const char* kNothing = "по этой ссылке нет видео или звука";
constexpr const char* kUnknown =
    "с этой ссылкой не вышло — если в браузере запись открывается, скачайте файл там и добавьте его сюда";

// The downloader's words in lower case. The first that fit count.
struct Reason {
    std::string_view words;
    const char* meaning;
    bool may_be_age = false;  // sites turn old downloaders away like this, too
};
constexpr Reason kReasons[] = {
    {"no space left on device", "на диске не осталось места"},
    {"rate-limited", "сайт просит подождать до часа: запросов было слишком много"},
    {"redirect loop", "сайт пересылает по кругу — скопируйте адрес из браузера, когда запись откроется"},
    {"certificate", "сертификат сайта не прошёл проверку — проверьте адрес и дату на компьютере"},
    {"http error 401", kLogin},
    {"http error 404", "по этой ссылке ничего нет — проверьте адрес"},
    {"http error 410", kGone},
    {"http error 429", "сайт просит подождать: запросов было слишком много"},
    {"http error 451", kCountry},
    {"http error 403", kRefused, true},
    {"http error 5", "на сайте неполадки — попробуйте позже"},
    {"http error 4", kRefused, true},
    {"geo restrict", kCountry},
    {"in your country", kCountry},
    {"from your location", kCountry},
    {"in your region", kCountry},
    {"members-only", kMembers},
    {"members on level", kMembers},
    {"join this channel", kMembers},
    {"requires payment", kMembers},
    {"subscribe", kMembers},
    {"will begin", kNotYet},
    {"premieres in", kNotYet},
    {"not yet available", kNotYet},
    {"has not started", kNotYet},
    {"private video", "автор закрыл доступ к этому видео — попросите у него сам файл"},
    {"been removed", kGone},
    {"been deleted", kGone},
    {"been terminated", kGone},
    {"no longer available", kGone},
    {"does not exist", kGone},
    {"registered users", kLogin},
    {"login", kLogin},
    {"log in", kLogin},
    {"logged in", kLogin},
    {"logged-in", kLogin},
    {"sign in", kLogin},
    {"captcha", kRefused},
    {"drm prot", "эта запись защищена от скачивания"},
    {"video unavailable", "это видео недоступно", true},
    {"did not get any data", kEmpty},
    {"file is empty", kEmpty},
    {"no video formats", kNothing, true},
    {"requested format is not available", kNothing, true},
    {"file:// urls", kNothing},
    {"connection reset", kCut},
    {"connection aborted", kCut},
    {"remote end closed", kCut},
    {"[errno", kUnreachable},
    {"failed to resolve", kUnreachable},
    {"timed out", "сайт не отвечает — попробуйте позже"},
    {"giving up after", "связь с сайтом прервалась — попробуйте ещё раз"},
};

}  // namespace

base::Error reason_for(std::string_view errors, bool outdated) {
    std::string last;
    for (std::string_view line : base::split_lines(errors))
        if (line.starts_with("ERROR:")) last = base::trim(line.substr(6));
    // "[site] id: what is wrong": the id would lead to the recording.
    const size_t id = last.find("] "), words_begin = last.find(": ", id);
    base::log_warn("ссылка не скачалась: {}", last.starts_with('[') && words_begin != std::string::npos
                                                  ? last.substr(0, id + 1) + last.substr(words_begin + 1)
                                                  : last);
    const std::string said = base::lower(last);
    for (const Reason& reason : kReasons) {
        if (!said.contains(reason.words)) continue;
        if (reason.meaning == std::string_view(kUnreachable))
            return {kUnreachable, base::ErrorKind::no_answer};
        return {outdated && reason.may_be_age ? kTooOld : reason.meaning};
    }
    if (outdated) return {kTooOld};
    // Some sites say themselves what is wrong: "[site] id: Видео удалено".
    const std::string_view words = base::split(std::string_view(last), ": ").back();
    const bool is_russian = words.starts_with('\xD0') || words.starts_with('\xD1');
    return {is_russian ? fmt::format("сайт ответил: {}", base::first_chars(words, 200)) : kUnknown};
}

}  // namespace youtube
