#include <algorithm>
#include <atomic>
#include <map>

#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "ollama/ollama.h"
#include "ollama/requests.h"

namespace ollama {

namespace {

using std::chrono::milliseconds, std::chrono::seconds;

struct Recommended {
    const char* id;
    const char* label;
    const char* note;
    uint64_t download;   // bytes
    uint64_t base;       // of the loaded model without context
    uint64_t per_token;  // of context

    uint64_t resident() const { return base + per_token * llm::kWindow; }
    bool fits(uint64_t budget) const {
        return base::saturate<uint64_t>(static_cast<double>(resident()) * 1.05) <= budget;
    }
};
constexpr Recommended RECOMMENDED[] = {
    {"qwen3:4b-instruct", "Qwen3 4B Instruct", "Быстрая, держит суть", 2'497'293'803, 2'665'406'791, 147'456},
    {"gemma4:12b-it-q4_K_M", "Gemma 4 12B", "Точнее в фактах, втрое медленнее", 7'556'508'396, 8'238'703'574,
     16'384},
};

constexpr size_t kLongestName = 200;
constexpr size_t kLongestReason = 200;
constexpr size_t kLongestLine = 1 << 20;
constexpr int64_t kEventPause = 400;
constexpr seconds kPullSilence{600};  // a big model is checked without a word

std::atomic<int> pulls = 0;

const Recommended* recommended(std::string_view name) {
    auto row = std::ranges::find(RECOMMENDED, plain_name(name), &Recommended::id);
    return row == std::end(RECOMMENDED) ? nullptr : row;
}

base::HttpRequest json_request(const char* method, std::string_view address, std::string_view path,
                               seconds limit, const Json& body) {
    base::HttpRequest made = request(address, path, limit);
    made.method = method;
    made.headers = {{"Content-Type", "application/json"}};
    made.body = {base::json_text(body), base::Leave::given()};
    return made;
}

std::string verdict(const Recommended& row, const HwInfo& machine) {
    const std::string size = gb_label(row.resident());
    if (row.fits(machine.budget()))
        return fmt::format(
            fmt::runtime(machine.vram == 0 ? "Займёт {} оперативной памяти, считать будет процессор"
                                           : "Займёт {} — поместится в видеопамять целиком"),
            size);
    const std::string room = gb_label(machine.budget());
    const std::string needed = size == room ? "чуть больше" : size;
    if (machine.vram == 0)
        return fmt::format("Нужно {}, а свободно около {} — памяти не хватит", needed, room);
    return fmt::format("Нужно {}, а свободно около {} — часть уедет на процессор, и это в разы медленнее",
                       needed, room);
}

// The models of "/api/tags" that work there: name without ":latest" → size, in the server's order.
std::vector<std::pair<std::string, uint64_t>> installed_models(const Json& tags) {
    std::vector<std::pair<std::string, uint64_t>> models;
    for (const Json& model : base::json_member(tags, "models")) {
        if (is_in_cloud(model)) continue;
        const Json& name = base::json_member(model, "name");
        const Json& size = base::json_member(model, "size");
        if (name.is_string())
            models.emplace_back(plain_name(name.get_ref<const std::string&>()),
                                size.is_number_unsigned() ? size.get<uint64_t>() : 0);
    }
    return models;
}

uint64_t count_in(const Json& object, const char* key) {
    const Json& value = base::json_member(object, key);
    return value.is_number_unsigned() ? value.get<uint64_t>() : 0;
}

const char* note_of(std::string_view status) {
    if (status.starts_with("pulling manifest")) return "Смотрю, что качать…";
    if (status.starts_with("pulling")) return "Скачиваю…";
    if (status.starts_with("verifying")) return "Проверяю целостность…";
    if (status.starts_with("writing")) return "Записываю…";
    return status == "success" ? "Готово" : "Работаю…";
}

// What the server says while it downloads: one JSON object a line.
class Pull {
public:
    Pull(const Emit& emit, const std::string& model) : emit_(emit), model_(model) {
        if (const Recommended* row = recommended(model)) known_size_ = row->download;
    }

    // Why the model isn't there; nothing when it is.
    std::optional<std::string> run() {
        const std::string address = base_url();
        if (!is_up(address)) {
            tell("Запускаю Ollama…", 0, 0);
            if (auto running = ensure_running(address); !running) return running.error().text;
        }
        base::HttpRequest pull =
            json_request("POST", address, "/api/pull", seconds(0), {{"model", model_}, {"stream", true}});
        pull.stall_limit = kPullSilence;
        pull.on_headers = [&](const base::HttpResponse& reply) {
            status_ = reply.status;
            if (status_ / 100 == 2) tell("Начинаю…", 0, known_size_);
            return true;
        };
        pull.on_body = [&](std::string_view bytes) { return add(bytes); };
        auto answer = base::http_send(pull);
        if (status_ == 0) return fmt::format("Ollama не отвечает: {}", answer.error().text);
        if (status_ / 100 != 2) return refusal();
        if (!error_) take(text_);  // a last line may lack its end
        if (error_) return error_;
        if (succeeded_) return std::nullopt;
        return "Загрузка оборвалась: Ollama закрылась или перезапустилась. Запустите её и скачайте модель "
               "ещё раз";
    }

private:
    struct Layer {
        uint64_t done = 0, size = 0;
    };

    bool add(std::string_view bytes) {
        text_ += bytes;
        if (status_ / 100 != 2) return text_.size() < kLongestLine;
        base::take_lines(text_, [&](std::string_view line) {
            if (!error_) take(line);
        });
        return !error_ && text_.size() <= kLongestLine;
    }

    void take(std::string_view text) {
        const Json line = base::parse_json(text).value_or(Json());
        if (!line.is_object()) return;
        if (const Json& error = base::json_member(line, "error"); error.is_string()) {
            error_ = classify_pull_error(error.get_ref<const std::string&>());
            return;
        }
        const std::string status = base::json_string(line, "status");
        const bool success = status == "success";
        succeeded_ |= success;
        if (uint64_t size = count_in(line, "total"))
            layers_[base::json_string(line, "digest")] = {count_in(line, "completed"), size};
        if (!success && base::steady_millis() - told_at_ < kEventPause) return;
        Layer all;
        for (const auto& [digest, layer] : layers_) all = {all.done + layer.done, all.size + layer.size};
        tell(note_of(status), all.done, std::max(known_size_, all.size));
        told_at_ = base::steady_millis();
    }

    void tell(const char* note, uint64_t done, uint64_t total) const {
        const double pct = total == 0 ? 0 : static_cast<double>(done) * 100 / static_cast<double>(total);
        emit_("ollama:pull",
              {{"model", model_}, {"note", note}, {"done", done}, {"total", total}, {"pct", pct}});
    }

    std::string refusal() const {
        if (status_ == 400) return "Имя модели написано неверно";
        const Json answer = base::parse_json(text_).value_or(Json());
        const Json& reason = base::json_member(answer, "error");
        return classify_pull_error(reason.is_string() ? reason.get<std::string>() : text_);
    }

    const Emit& emit_;
    const std::string& model_;
    uint64_t known_size_ = 0;
    std::map<std::string, Layer> layers_;  // by digest: each line tells of one only
    int status_ = 0;
    std::string text_;  // a line's beginning, or the answer that refuses
    std::optional<std::string> error_;
    bool succeeded_ = false;
    int64_t told_at_ = base::steady_millis() - 1000;
};

}  // namespace

std::string_view plain_name(std::string_view name) {
    constexpr std::string_view suffix = ":latest";
    while (name.ends_with(suffix)) name.remove_suffix(suffix.size());
    return name;
}

bool is_in_cloud(const Json& model) {
    return !base::json_string(model, "remote_host").empty();
}

bool is_in_cloud(std::string_view address, std::string_view model, const base::CancelFlag& cancel) {
    const Json tags = get_json(address, "/api/tags", seconds(2), cancel).value_or(Json());
    return std::ranges::any_of(base::json_member(tags, "models"), [&](const Json& row) {
        return plain_name(base::json_string(row, "name")) == plain_name(model) && is_in_cloud(row);
    });
}

std::optional<std::vector<std::string>> installed_names(std::string_view address) {
    const auto tags = get_json(address, "/api/tags", seconds(2));
    if (!tags) return std::nullopt;
    std::vector<std::string> names;
    for (const auto& [name, size] : installed_models(*tags)) names.push_back(name);
    return names;
}

std::string classify_pull_error(std::string_view text) {
    const std::string words = base::lower(text);
    auto says = [&](std::string_view part) { return words.contains(part); };
    if (says("file does not exist") || says("not found")) return "Такой модели нет в реестре Ollama";
    if (says("no space") || says("not enough space")) return "На диске не хватило места";
    if (says("invalid model name")) return "Имя модели написано неверно";
    for (const char* broken : {"dial tcp", "timeout", "connection reset", "unexpected eof"})
        if (says(broken)) return "Связь с реестром Ollama прервалась — проверьте интернет и скачайте ещё раз";
    return std::string(base::first_chars(text, kLongestReason));
}

Json catalog(const HwInfo& machine, const Json* tags) {
    const auto installed = installed_models(tags ? *tags : Json());
    const uint64_t budget = machine.budget();
    auto is_installed = [&](std::string_view id) {
        return std::ranges::any_of(installed, [&](const auto& model) { return model.first == id; });
    };
    Json items = Json::array(), others = Json::array();
    for (const Recommended& row : RECOMMENDED)
        items.push_back({{"id", row.id},
                         {"label", row.label},
                         {"note", row.note},
                         {"download", row.download},
                         {"download_label", gb_label(row.download)},
                         {"resident", row.resident()},
                         {"resident_label", gb_label(row.resident())},
                         {"installed", is_installed(row.id)},
                         {"fits", row.fits(budget)},
                         {"verdict", verdict(row, machine)}});
    for (const auto& [name, size] : installed)
        if (!recommended(name))
            others.push_back({{"id", name}, {"size", size}, {"size_label", gb_label(size)}});
    return {{"reachable", tags != nullptr},
            {"budget", budget},
            {"budget_label", gb_label(budget)},
            {"gpu", machine.name},
            {"local_ok", machine.local_ok()},
            {"items", std::move(items)},
            {"others", std::move(others)},
            {"recommended", RECOMMENDED[0].fits(budget) ? Json(RECOMMENDED[0].id) : Json()}};
}

Json ollama_catalog() {
    const auto tags = get_json(base_url(), "/api/tags", seconds(3));
    return catalog(probe_hardware(), tags ? &*tags : nullptr);
}

bool is_pulling() {
    return pulls > 0;
}

Result<> ollama_pull(const Emit& emit, const std::string& model) {
    if (base::is_blank(model) || model.size() > kLongestName) return base::fail("не указана модель");
    ++pulls;
    auto started = base::spawn_detached("kv-pull", [emit, model] {
        std::optional<std::string> error = base::kInternalError;
        base::ScopeGuard end([&] {
            --pulls;
            emit("ollama:pull-done", {{"model", model}, {"ok", !error}, {"error", error.value_or("")}});
        });
        error = Pull(emit, model).run();
    });
    if (started) return {};
    --pulls;
    return base::pass(started);
}

Result<> ollama_remove(const std::string& model) {
    auto answer =
        base::http_send(json_request("DELETE", base_url(), "/api/delete", seconds(30), {{"model", model}}));
    if (!answer) return base::fail("Ollama не отвечает: {}", answer.error().text);
    if (answer->status == 404) return base::fail("такой модели уже нет");
    if (answer->status / 100 != 2) return base::fail("не удалось удалить: HTTP {}", answer->status);
    return {};
}

Json loaded_model(std::string_view address, std::string_view model, milliseconds limit,
                  const base::CancelFlag& cancel) {
    const Json running = get_json(address, "/api/ps", limit, cancel).value_or(Json());
    for (const Json& row : base::json_member(running, "models"))
        if (plain_name(base::json_string(row, "name")) == plain_name(model)) return row;
    return {};
}

Json placement(std::string_view address, std::string_view model) {
    const auto limit = llm::is_local_url(address) ? milliseconds(800) : milliseconds(10'000);
    const Json row = loaded_model(address, model, limit);
    const uint64_t total = count_in(row, "size"), vram = count_in(row, "size_vram");
    if (total == 0) return {};
    const double pct = std::round(static_cast<double>(vram) * 100 / static_cast<double>(total));
    return {{"total", total}, {"vram", vram}, {"pct", static_cast<uint64_t>(pct)}};
}

}  // namespace ollama
