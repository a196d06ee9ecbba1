#include "platform/linux/cast_screen.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <ranges>

#include "base/log.h"
#include "base/threads.h"
#include "platform/identity.h"
#include "platform/linux/cast.h"
#include "platform/linux/cast_library.h"
#include "platform/linux/portals.h"
#include "platform/main_loop.h"
#include "platform/secrets.h"

namespace platform::native {

namespace {

constexpr std::chrono::seconds kUserIsAsked{300}, kNobodyIsAsked{10};
constexpr uint64_t kFirstNumber = uint64_t{1} << 32;  // windows of X11 have smaller ones

bool is_cast_window(uint64_t number) {
    return number > kFirstNumber;
}

bool holds(const Rect& outer, const Rect& inner) {
    return inner.x >= outer.x && inner.y >= outer.y && inner.x + inner.width <= outer.x + outer.width &&
           inner.y + inner.height <= outer.y + outer.height;
}

struct Shown {
    std::shared_ptr<Cast> cast;
    uint64_t window = 0;
    Rect area;  // a screen's, on the desktop
};

Rect area_of(const Shown& shown) {
    if (!shown.window) return shown.area;
    const Size size = shown.cast->stream().size();
    return {0, 0, size.width, size.height};
}

struct Recording : PictureStream {
    std::shared_ptr<const Shown> shown;
    std::unique_ptr<PictureStream> pictures;  // ends before the cast
};

// ---- The desktop doesn't ask again for a screen that it has shown before

std::string token_name(const Rect& screen) {
    return fmt::format("screen-cast {},{}", screen.x, screen.y);
}

std::string read_token(const Rect& screen) {
    auto token = read_secret(kApplicationId, token_name(screen));
    return token ? token->value_or("") : "";
}

void keep_token(const Rect& screen, const std::string& token) {
    if (token.empty()) return;
    base::run_on_pool([=] {  // the user may be asked for a password first
        if (auto kept = set_secret(kApplicationId, token_name(screen), token); !kept)
            base::log_warn("разрешение на запись экрана придётся дать и в следующий раз: {}",
                           kept.error().text);
    });
}

class CastScreen : public Screen {
public:
    explicit CastScreen(Screen& x11) : x11_(x11) {}

    std::vector<Display> displays() override { return x11_.displays(); }
    std::vector<ScreenWindow> windows() override { return x11_.windows(); }

    std::optional<ScreenWindow> window(uint64_t number) override {
        if (!is_cast_window(number)) return x11_.window(number);
        const auto shown = find([&](const Shown& each) { return each.window == number; });
        if (!shown || shown->cast->stream().ended()) return std::nullopt;
        return ScreenWindow{.number = number, .place = area_of(*shown), .filmed = area_of(*shown)};
    }

    // X11 hears of it only over its own windows.
    std::optional<Pointer> pointer() override {
        auto pointer = x11_.pointer();
        std::shared_ptr<const Shown> shown;
        {
            std::lock_guard lock(mutex_);
            shown = recorded_.lock();
        }
        if (!shown || shown->cast->pointer_is_drawn()) return pointer;
        const Point elsewhere(-1, -1), place = shown->cast->stream().pointer().value_or(elsewhere);
        const Rect area = area_of(*shown);
        const Size size = shown->cast->stream().size();
        if (!pointer) pointer.emplace();
        pointer->place =
            Point(area.x + place.x * area.width / size.width, area.y + place.y * area.height / size.height);
        return pointer;
    }

    bool records_areas() override {
        if (looked_) return offered_;
        auto loaded = load_pipewire();
        if (loaded)
            run_on_main_sync([this] { offered_ = Portals::get().offer("ScreenCast"); });
        else
            base::log_warn("в сеансе Wayland экран не записывается: {}", loaded.error().text);
        looked_ = true;
        return offered_;
    }
    bool asks_user() override { return records_areas(); }

    base::Result<Permit> permit(const ScreenRequest& wish) override {
        if (wish.window && wish.window != kPickedWindow) return x11_.permit(wish);
        auto shown = open(wish, kUserIsAsked);
        if (!shown) return base::pass(shown);
        return Permit{(*shown)->window, area_of(**shown), *shown};
    }

    Size pixels(const ScreenRequest& request) override {
        const auto shown = request.window ? nullptr : find_area(request.area);
        if (!shown) return x11_.pixels(request);
        const Size size = shown->cast->stream().size();
        return Size(request.area.width * size.width / shown->area.width,
                    request.area.height * size.height / shown->area.height);
    }

    base::Result<std::unique_ptr<PictureStream>> record(const ScreenRequest& request,
                                                        PictureHandler handler) override {
        if (request.window && !is_cast_window(request.window))
            return x11_.record(request, std::move(handler));
        auto shown = request.window ? find([&](const Shown& each) { return each.window == request.window; })
                                    : find_area(request.area);
        const bool ended = shown && shown->cast->stream().ended();
        if (request.window && (!shown || ended)) return base::fail("этого окна уже нет");
        if (ended && shown->cast->was_closed()) return base::fail("рабочий стол больше не показывает экран");
        if (!shown || ended) {
            auto opened = open(request, kNobodyIsAsked);
            if (!opened) return base::pass(opened);
            shown = *opened;
        }
        Rect part{0, 0, 1, 1};
        if (!request.window)
            part = {(request.area.x - shown->area.x) / shown->area.width,
                    (request.area.y - shown->area.y) / shown->area.height,
                    request.area.width / shown->area.width, request.area.height / shown->area.height};
        auto recording = std::make_unique<Recording>();
        recording->shown = shown;
        recording->pictures =
            shown->cast->stream().watch(part, request.width, request.height, std::move(handler));
        std::lock_guard lock(mutex_);
        recorded_ = shown;
        return recording;
    }

private:
    using Found = std::shared_ptr<const Shown>;

    template <class Fits>
    Found find(Fits fits) {
        std::lock_guard lock(mutex_);
        std::erase_if(all_, [](const auto& each) { return each.expired(); });
        for (const auto& each : all_ | std::views::reverse)
            if (Found shown = each.lock(); shown && fits(*shown)) return shown;
        return nullptr;
    }
    Found find_area(const Rect& area) {
        return find([&](const Shown& each) { return !each.window && holds(each.area, area); });
    }

    Rect screen_around(const Rect& area) {
        for (const Display& display : displays())
            if (holds(display.area, area)) return display.area;
        return area;
    }

    base::Result<Found> open(const ScreenRequest& wish, std::chrono::seconds patience) {
        Cast::Wish asked{.window = wish.window != 0, .draws_pointer = wish.pointer, .patience = patience};
        Rect screen = asked.window ? Rect() : screen_around(wish.area);
        if (!asked.window) asked.token = read_token(screen);
        if (asked.token.empty() && patience == kNobodyIsAsked) return base::fail_text(kNeverAsked);
        auto cast = Cast::open(asked);
        if (!cast) return base::pass(cast);
        auto shown = std::make_shared<Shown>(Shown{*cast});
        if (asked.window) {
            shown->window = kFirstNumber + ++count_;
        } else {
            for (const Display& display : displays())
                if (display.area.x == (*cast)->corner().x && display.area.y == (*cast)->corner().y)
                    screen = display.area;
            shown->area = screen;
            keep_token(screen, (*cast)->token());
        }
        std::lock_guard lock(mutex_);
        all_.push_back(shown);
        return Found(shown);
    }

    Screen& x11_;
    std::mutex mutex_;
    std::vector<std::weak_ptr<const Shown>> all_;
    std::weak_ptr<const Shown> recorded_;
    std::atomic<uint64_t> count_ = 0;
    std::atomic<bool> looked_ = false, offered_ = false;  // the desktop's portal
};

}  // namespace

Screen* new_cast_screen(Screen& x11) {
    return new CastScreen(x11);
}

}  // namespace platform::native
