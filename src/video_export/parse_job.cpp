#include <ostream>
#include <stdexcept>
#include <streambuf>

#include "base/log.h"
#include "video_export/job.h"

namespace video_export {

namespace {

constexpr std::streamsize kLargestJob = 64 << 20;

// Measures a text that is never built.
class JobSizeCounter : public std::streambuf {
public:
    std::streamsize bytes = 0;

private:
    std::streamsize xsputn(const char*, std::streamsize count) override {
        bytes += count;
        return count;
    }
    int_type overflow(int_type character) override {
        ++bytes;
        return character;
    }
};

std::streamsize compact_size(const Json& job) {
    JobSizeCounter counter;
    std::ostream(&counter) << job;
    return counter.bytes;
}

struct Unreadable : std::runtime_error {
    using std::runtime_error::runtime_error;
};

void expect(bool holds, const Json& value, std::string_view expected) {
    if (!holds) throw Unreadable(fmt::format("invalid type: {}, expected {}", value.type_name(), expected));
}

// One overload for each kind of value. Texts are moved out of the job, not copied.
struct Reader {
    // A record is an object, or an array of its fields in the order in which they are asked for.
    class Record {
    public:
        Record(Json& value, const char* name, size_t fields) : value_(value) {
            expect(value.is_structured(), value, fmt::format("struct {}", name));
            expect(value.is_object() || value.size() <= fields, value, "fewer elements in array");
        }
        template <class T>
        Record& required(const char* key, T& field) {
            if (!take(key, field))
                throw Unreadable(fmt::format("missing field `{}` (position {})", key, next_ - 1));
            return *this;
        }
        template <class T>
        Record& optional(const char* key, T& field) {
            take(key, field);
            return *this;
        }

    private:
        template <class T>
        bool take(const char* key, T& field) {
            const size_t position = next_++;
            if (value_.is_array() ? position >= value_.size() : !value_.contains(key)) return false;
            try {
                read(value_.is_array() ? value_[position] : value_[key], field);
            } catch (const Unreadable& problem) {
                throw Unreadable(fmt::format("{}: {}", key, problem.what()));
            }
            return true;
        }

        Json& value_;
        size_t next_ = 0;
    };

    template <class... Cells>
    static void row(Json& value, Cells&... cells) {
        if (!value.is_array() || value.size() != sizeof...(cells))
            expect(false, value, fmt::format("an array of length {}", sizeof...(cells)));
        size_t position = 0;
        (read(value[position++], cells), ...);
    }

    static void read(Json& value, int64_t& number) {
        bool fits =
            value.is_number_unsigned() ? value.get<uint64_t>() <= INT64_MAX : value.is_number_integer();
        expect(fits, value, "a signed 64-bit integer");
        number = value.get<int64_t>();
    }
    static void read(Json& value, double& number) {
        expect(value.is_number(), value, "a 64-bit float");
        number = value.get<double>();
    }
    static void read(Json& value, bool& flag) {
        expect(value.is_boolean(), value, "a boolean");
        flag = value.get<bool>();
    }
    static void read(Json& value, std::string& text) {
        expect(value.is_string(), value, "a string");
        text = std::move(value.get_ref<std::string&>());
    }
    static void read(Json& value, Json& any) { any = std::move(value); }
    template <class T>
    static void read(Json& value, std::optional<T>& given) {
        if (!value.is_null()) read(value, given.emplace());
    }
    template <class T>
    static void read(Json& value, std::vector<T>& list) {
        expect(value.is_array(), value, "a sequence");
        list.reserve(value.size());
        for (Json& item : value) read(item, list.emplace_back());
    }

    static void read(Json& value, CameraRow& to) {
        row(value, to.frame, to.crop.x, to.crop.y, to.crop.w, to.crop.h);
    }
    static void read(Json& value, SpriteRow& to) { row(value, to.frame, to.x, to.y, to.side, to.alpha); }
    static void read(Json& value, WebcamRun& to) { row(value, to.frames.first, to.frames.end, to.view); }
    static void read(Json& value, BlurRun& to) {
        row(value, to.frames.first, to.frames.end, to.area.x, to.area.y, to.area.w, to.area.h, to.kind,
            to.size);
    }
    static void read(Json& value, SpotRun& to) {
        row(value, to.frames.first, to.frames.end, to.area.x, to.area.y, to.area.w, to.area.h, to.dim_percent,
            to.mask);
    }

    static Record& place(Record&& record, Rect& to) {
        return record.required("x", to.x).required("y", to.y).required("w", to.w).required("h", to.h);
    }
    static void read(Json& value, Rect& to) { place(Record(value, "RawRect", 4), to); }
    static void read(Json& value, Size& to) {
        Record(value, "RawSize", 2).required("w", to.w).required("h", to.h);
    }
    static void read(Json& value, Chrome& to) {
        Record(value, "RawChrome", 3).required("png", to.png).required("x", to.x).required("y", to.y);
    }
    static void read(Json& value, Sprite& to) {
        Record(value, "RawFx", 2).required("png", to.png).required("track", to.track);
    }
    static void read(Json& value, Ripples& to) {
        Record(value, "RawRipples", 2).required("png", to.png).required("slots", to.slots);
    }
    static void read(Json& value, WebcamView& to) {
        Json crop;
        place(Record(value, "RawWebcam", 7), to.place)
            .required("crop", crop)
            .required("mask_png", to.mask_png)
            .optional("ring_png", to.ring_png);
        row(crop, to.crop.x, to.crop.y, to.crop.w, to.crop.h);
    }
    static void read(Json& value, Spot& to) {
        if (!value.is_null())
            Record(value, "RawSpot", 2).optional("masks", to.masks).required("runs", to.runs);
    }
    static void read(Json& value, Volume& to) {
        if (value.is_null()) return;
        Record(value, "RawVolume", 3).optional("mic", to.mic).optional("sys", to.sys).optional("mix", to.mix);
    }
    static void read(Json& value, Music& to) {
        Record(value, "RawMusic", 8)
            .required("file", to.file)
            .required("at_ms", to.at_ms)
            .required("len_ms", to.len_ms)
            .optional("offset_ms", to.offset_ms)
            .required("volume", to.volume)
            .optional("fade_in_ms", to.fade_in_ms)
            .optional("fade_out_ms", to.fade_out_ms)
            .optional("duck", to.duck);
    }
    static void read(Json& value, RawJob& to) {
        Record(value, "RawJob", 25)
            .required("key", to.key)
            .required("format", to.format)
            .required("fps", to.fps)
            .optional("frames", to.frames)
            .required("stage", to.stage)
            .required("segments", to.segments)
            .required("content", to.content)
            .optional("backdrop_png", to.backdrop_png)
            .optional("chrome", to.chrome)
            .optional("mask_png", to.mask_png)
            .required("camera", to.camera)
            .optional("highlight", to.highlight)
            .optional("ripples", to.ripples)
            .optional("cursor", to.cursor)
            .optional("webcam", to.webcam)
            .optional("webcam_layouts", to.webcam_layouts)
            .optional("webcam_runs", to.webcam_runs)
            .optional("blur", to.blur)
            .optional("spot", to.spot)
            .optional("music", to.music)
            .optional("audio", to.audio)
            .optional("volume", to.volume)
            .optional("filters", to.filters)
            .optional("mic_clean", to.mic_clean)
            .optional("dest_path", to.dest_path);
    }
};

}  // namespace

Result<RawJob> parse_job(Json job) {
    if (compact_size(job) > kLargestJob) return base::fail_text(kJobTooLarge);
    try {
        RawJob raw;
        Reader::read(job, raw);
        return raw;
    } catch (const Unreadable& problem) {
        base::log_warn("выгрузка: задача не разобралась: {}", problem.what());
        return base::fail_text(kUnreadableJob);
    }
}

}  // namespace video_export
