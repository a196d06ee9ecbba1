#include "calls/programs.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "base/text.h"
#include "platform/programs.h"
#include "platform/sound_in.h"
#include "screenrec/screenrec.h"

namespace calls {

namespace {

// They hold the microphone and the output for hours without anybody calling.
constexpr std::string_view kUtilities[] = {"com.obsproject.studio", "pavucontrol",
                                           "org.pulseaudio.pavucontrol", "com.github.wwmm.easyeffects",
                                           "com.github.wwmm.pulseeffects"};

constexpr size_t kLongestName = 40;

const platform::CallProgram* find_known(std::string_view id) {
    const auto all = platform::call_programs();
    auto known = std::ranges::find(all, base::lower(id), &platform::CallProgram::id);
    return known == all.end() ? nullptr : &*known;
}

// "org.example.talk" gives "Talk".
std::string name_in_id(std::string_view id) {
    std::string last = base::lower(id.substr(id.rfind('.') + 1));
    if (last.empty()) return "Приложение";
    std::string_view initial = base::first_chars(last, 1);
    return base::upper(initial) + last.substr(initial.size());
}

std::string name_of(const platform::Program& program) {
    if (const auto* known = find_known(program.id)) return std::string(known->name);
    if (base::is_blank(program.name)) return name_in_id(program.id);
    return screenrec::shorten_label(program.name, kLongestName);
}

}  // namespace

bool is_call_app(std::string_view id) {
    return find_known(id);
}

std::string normalize_app_id(std::string_view id) {
    return base::lower(base::trim(id));
}

std::string call_app_name(std::string_view id) {
    if (const auto* known = find_known(id)) return std::string(known->name);
    auto installed = platform::program_of_file(platform::desktop_id(std::string(id)) + ".desktop");
    return installed ? name_of(*installed) : name_in_id(id);
}

AudioHolders audio_holders() {
    // Finding a process's program is most of the work: it is kept for as long as the process uses sound.
    static std::mutex mutex;
    static auto* programs = new std::map<int, std::optional<platform::Program>>;
    std::lock_guard lock(mutex);
    const auto before = std::exchange(*programs, {});
    AudioHolders holders;
    for (const platform::SoundUser& user : platform::sound_in().users()) {
        auto known = before.find(user.process);
        const auto& program = (*programs)[user.process] =
            known != before.end() ? known->second : platform::program_of(user.process);
        if (!program || program->id.empty() || std::ranges::count(kUtilities, program->id) > 0) continue;
        AudioHolder& holder = holders[program->id];
        holder.name = name_of(*program);
        holder.browser = program->browser;
        holder.mic = holder.mic || user.listens;
        holder.output = holder.output || user.plays;
        holder.playing.insert(holder.playing.end(), user.playing.begin(), user.playing.end());
        holder.heard.insert(holder.heard.end(), user.heard.begin(), user.heard.end());
        if (user.microphone.empty()) continue;
        holder.muted = user.muted && (holder.muted || holder.microphone.empty());
        holder.microphone = user.microphone;
    }
    return holders;
}

SoundUse sound_use() {
    SoundUse use{audio_holders(), {}, platform::sound_in().restarts()};
    if (auto plugged = platform::sound_in().microphones())
        for (const platform::Microphone& microphone : *plugged) use.microphones.push_back(microphone.id);
    return use;
}

}  // namespace calls
