#include "platform/linux/cast_screen.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <ranges>

#include "base/log.h"
#include "platform/linux/cast.h"
#include "platform/linux/cast_library.h"
#include "platform/linux/cast_tokens.h"
#include "platform/linux/portals.h"
#include "platform/main_loop.h"

namespace platform::native {

namespace {

constexpr uint64_t kFirstNumber = uint64_t{1} << 32;  // windows of X11 have smaller ones

bool is_cast_window(uint64_t number) {
    return number > kFirstNumber;
}

// An area lies on one display; rounding may push it over the edge.
bool is_on(const Rect& display, const Rect& area) {
    const double x = area.x + area.width / 2 - display.x, y = area.y + area.height / 2 - display.y;
    return x >= 0 && x < display.width && y >= 0 && y < display.height;
}

struct Shown {
    std::shared_ptr<Cast> cast;
    uint64_t window = 0;
    Display display{};  // without a window; where it stood when it was shown first
};

struct Recording : PictureStream {
    std::shared_ptr<const Shown> shown;
    std::unique_ptr<PictureStream> pictures;  // ends before the cast
};

class CastScreen : public Screen {
public:
    explicit CastScreen(Screen& x11) : x11_(x11) {}

    std::vector<Display> displays() override { return x11_.displays(); }
    std::optional<Display> display(uint32_t id) override { return x11_.display(id); }
    std::vector<ScreenWindow> windows() override { return x11_.windows(); }
    bool meets_low_window(uint64_t number, double height) override {
        return x11_.meets_low_window(number, height);
    }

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
        auto shown = open(wish, true);
        if (!shown) return base::pass(shown);
        return Permit{(*shown)->window, area_of(**shown), *shown};
    }

    Size pixels(const ScreenRequest& request) override {
        const auto shown = request.window ? nullptr : find_area(request.area);
        if (!shown) return x11_.pixels(request);
        const Size size = shown->cast->stream().size();
        const Rect screen = area_of(*shown);
        return Size(request.area.width * size.width / screen.width,
                    request.area.height * size.height / screen.height);
    }

    base::Result<std::unique_ptr<PictureStream>> record(const ScreenRequest& request,
                                                        PictureHandler handler) override {
        if (request.window && !is_cast_window(request.window))
            return x11_.record(request, std::move(handler));
        auto shown = request.window ? find([&](const Shown& each) { return each.window == request.window; })
                                    : find_area(request.area);
        const bool ended = shown && shown->cast->stream().ended();
        if (request.window && (!shown || ended)) return base::fail("этого окна уже нет");
        if (ended && shown->cast->was_stopped())
            return base::fail_cancelled("рабочий стол больше не показывает экран");
        if (!shown || ended) {
            auto opened = open(request, false);
            if (!opened) return base::pass(opened);
            shown = *opened;
        }
        Rect part{0, 0, 1, 1};
        if (const Rect screen = area_of(*shown); !request.window)
            part = {(request.area.x - screen.x) / screen.width, (request.area.y - screen.y) / screen.height,
                    request.area.width / screen.width, request.area.height / screen.height};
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
        return find([&](const Shown& each) { return !each.window && is_on(area_of(each), area); });
    }

    // Monitors may have changed their places since.
    Rect area_of(const Shown& shown) {
        if (shown.window) {
            const Size size = shown.cast->stream().size();
            return {0, 0, size.width, size.height};
        }
        return display(shown.display.id).value_or(shown.display).area;
    }

    template <class Fits>
    std::optional<Display> find_display(Fits fits) {
        const auto all = displays();
        auto found = std::ranges::find_if(all, fits);
        return found == all.end() ? std::nullopt : std::optional(*found);
    }

    base::Result<Found> open(const ScreenRequest& wish, bool may_ask) {
        auto shown = std::make_shared<Shown>();
        const Cast::Wish asked{.window = wish.window != 0, .draws_pointer = wish.pointer, .may_ask = may_ask};
        auto opened = asked.window ? open_window(asked, *shown) : open_display(asked, wish.area, *shown);
        if (!opened) return base::pass(opened);
        auto is_there = [this, window = shown->window, id = shown->display.id] {
            return window || display(id);
        };
        if (auto started = shown->cast->start(is_there); !started) return base::pass(started);
        std::lock_guard lock(mutex_);
        all_.push_back(shown);
        return Found(shown);
    }

    base::Result<> open_window(const Cast::Wish& wish, Shown& shown) {
        auto cast = Cast::ask(wish);
        if (!cast) return base::pass(cast);
        shown.cast = *cast;
        shown.window = kFirstNumber + ++count_;
        return {};
    }

    base::Result<> open_display(Cast::Wish wish, const Rect& area, Shown& shown) {
        const auto wanted = find_display([&](const Display& each) { return is_on(each.area, area); });
        if (!wanted) return base::fail("этой части экрана нет");
        wish.token = read_cast_token(wanted->id);
        for (;;) {
            if (wish.token.empty() && !wish.may_ask)
                return base::fail_as(base::ErrorKind::not_allowed,
                                     "рабочий стол ещё не спрашивал о записи экрана");
            auto cast = Cast::ask(wish);
            if (!cast) return base::pass(cast);
            const auto came = find_display([&](const Display& each) {
                return each.area.x == (*cast)->corner().x && each.area.y == (*cast)->corner().y;
            });
            shown.display = came.value_or(*wanted);
            keep_cast_token(shown.display.id, (*cast)->token());
            // What the user picks holds; what he once allowed may be another monitor than the one chosen now.
            if (shown.display.id == wanted->id || wish.token.empty()) {
                shown.cast = std::move(*cast);
                return {};
            }
            wish.token.clear();
        }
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
