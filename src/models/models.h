#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "base/threads.h"
#include "platform/emit.h"

// Speech models and external tools: what there is, where it lies, whether it is whole, and how it gets here.
// Everything may be called from any thread; questions about files look at the disk afresh.
namespace models {

namespace fs = std::filesystem;

// ---- Values of this build: every address, revision and digest.

struct ToolPin {
    std::string name;  // "ffmpeg" or "ffprobe"
    std::string archive_url;
    std::string archive_sha256;
    std::string executable_sha256;
};

struct ModelManifestRow {
    std::string repository;  // "" for a file with an address of its own
    std::string file;        // path in the repository, or the whole address
    std::string local_path;  // below the models folder
    std::string digest;      // SHA-256; "" when unknown: the file is taken unchecked
    bool may_be_own =
        false;  // other exports of the model work as well: the digest binds only what we fetched
};

struct DownloaderPin {
    std::string url;
    std::string sha256;
    std::string version;  // a date, "2026.08.19"
};

struct BuildPins {
    std::string model_host;  // scheme and host
    std::string code_host;
    // Id of a model → the repository that holds it, "" for none. Other ids are repositories themselves.
    std::vector<std::pair<std::string, std::string>> places;
    std::vector<std::pair<std::string, std::string>> revisions;  // repository → revision; others use "main"
    std::vector<ModelManifestRow> manifest;
    std::vector<ToolPin> tools;             // empty: the packaged tools of the system answer
    DownloaderPin ytdlp;                    // without a digest nothing is fetched, the packaged one answers
    std::optional<ToolPin> script_runtime;  // "deno", which the downloader needs for some sites
};
const BuildPins& build_pins();
void set_build_pins(BuildPins pins);  // tests only, before other threads run
BuildPins default_pins(std::string model_host, std::string code_host);

// ---- Which models there are and where they lie

// These ids name folders and stand in settings and records. They are no addresses: see BuildPins::places.
inline constexpr const char* kGigaamV4Id = "velmora/gigaam-v4-rnnt-onnx";
inline constexpr const char* kGigaamV3Id = "dornvik/gigaam-v3-onnx";
inline constexpr const char* kParakeetId = "dornvik/parakeet-tdt-0.6b-v3-onnx";

struct ModelOrigin {
    const char* vendor = "";  // "sber", "nvidia", "openai" or ""
    uint32_t size_mb = 0;     // 0: unknown
};

struct SpeechModel {
    const char* id;
    const char* name;         // as a record tells it
    const char* label;        // as the lists do: "full name — what it is good at"
    const char* praise = "";  // the same in two or three words
    int speed;                // 1 to 3: the fastest
    ModelOrigin origin;
    int rank;                   // by the quality of its text: 1 is the best
    double phrase_seconds = 0;  // a short phrase takes them on eight cores; 0: never long
    // Told instead where no GigaAM can be had: this one hears Russian best then.
    const char *label_for_russian = nullptr, *praise_for_russian = nullptr;
};
std::span<const SpeechModel> speech_models();  // those that every list offers
std::vector<SpeechModel> speech_models_by_rank();

enum class ModelKind { whisper, gigaam_rnnt, gigaam_ctc, nemo_tdt };
ModelKind model_kind(std::string_view repo);

ModelOrigin model_origin(std::string_view repo);  // also for the user's own

// The best model that can be had, fits into this computer's memory (in bytes) beside other programs and keeps
// up with live speech: by the cores, or by what any of the models was measured to need for a phrase.
using PhraseTimes = std::map<std::string, double, std::less<>>;
std::string recommended_model(int cores, uint64_t memory, const PhraseTimes& measured = {});

struct GigaamV4Files {
    fs::path encoder, decoder, joint, vocab;
};
struct GigaamV3Files {
    fs::path model, vocab;
};
struct NemoFiles {
    fs::path folder, encoder, decoder_joint, vocab;
    fs::path weights{};  // of an encoder that keeps them in a file of their own; may be missing
};
struct DiarizationFiles {
    fs::path segmentation, embedder_3dspeaker, embedder_wespeaker;
};

fs::path models_dir();
// The chosen model if it is there or can be fetched; else the best installed one, else the recommended one.
std::string active_asr_repo();
std::string model_place(std::string_view repo);  // the repository to fetch it from; "" when there is none
bool is_model_installed(std::string_view repo);
fs::path asr_dir(std::string_view repo);
fs::path whisper_dir(std::string_view repo);
fs::path model_dir_for_repo(std::string_view repo);
bool whisper_files(std::string_view repo);
bool whisper_onnx_present(const fs::path& whisper_folder, std::string_view graph);
std::optional<GigaamV4Files> gigaam_v4_files(const fs::path& folder);
std::optional<GigaamV3Files> gigaam_v3_files(const fs::path& folder);
std::optional<NemoFiles> nemo_files_in(const fs::path& folder);
std::optional<NemoFiles> nemo_files(std::string_view repo);
std::optional<DiarizationFiles> diarization_files();
std::vector<fs::path> exe_model_roots();  // "models" beside the program; above it may lie another user's
std::string sanitize_repo_dir(std::string_view text);
std::string qualify_whisper_repo(std::string_view repo);
std::optional<std::string> valid_repo_id(std::string_view repo);  // nothing, or why not

// ---- Components: what processing needs

using ComponentMask = uint32_t;
inline constexpr ComponentMask kSpeechModel = 1u;
inline constexpr ComponentMask kSpeakerModels = 1u << 8;
inline constexpr ComponentMask kConverter = 1u << 16;
inline constexpr ComponentMask kDownloader = 1u << 24;
inline constexpr ComponentMask kAllComponents = kSpeechModel | kSpeakerModels | kConverter | kDownloader;

ComponentMask components_status();
bool components_ready(ComponentMask wanted);  // the downloader isn't asked for

// ---- Checks before use

// Before a model file is loaded. A damaged one is moved to "<name>.corrupt"; the error is for the user.
// Files outside the models folder and files without a known digest pass unread.
base::Result<> verify_model_file(const fs::path& file);

// For a model file that turns out to be unreadable: treated like one that fails its check, so that it counts
// as missing and is fetched anew. Only once in a run of the program: when the new one is unreadable, too,
// another download won't help, and it stays.
base::Error reject_model_file(const fs::path& file, std::string_view why);

// "ffmpeg" or "ffprobe": the pinned copy in "bin" after its check, one in tools/ffmpeg/bin beside the
// program, or the packaged one. The error is for the user.
base::Result<fs::path> resolve_tool(std::string_view name);
std::optional<fs::path> packaged_tool(std::string_view name);  // of the system, on the search path
bool ffmpeg_installed();
std::optional<fs::path> ytdlp_path();  // our own copy, else the packaged one

// ---- Fetching

using PieceCallback = std::function<void(uint64_t received, uint64_t total)>;  // total 0: unknown
using platform::Emit;

struct DownloadError {
    std::string text;
    int http_status = 0;     // of a reply that wasn't a success
    bool transient = false;  // another try may help
    bool offline = false;    // the line is to blame, or the server wasn't reached
};
template <class T = void>
using Fetched = std::expected<T, DownloadError>;

// One file over HTTPS into its place: streamed beside it, length and digest checked, then renamed. Several
// tries, and the next call goes on with what has come. On failure the old file stays. An empty digest means
// unchecked.
Fetched<> download_verified(const std::string& url, const fs::path& destination, std::string_view sha256,
                            const PieceCallback& on_piece = {}, int mode = 0666,
                            const base::CancelFlag& cancel = {});

// Hears when no more comes of any download, and when it goes on; joined at start.
void on_line(std::function<void(bool gone)> tell);

// All of what is asked for and missing, one after another; ends with "models:done".
base::Result<> download_all(const Emit& emit, ComponentMask wanted);

// One chosen model: fetched, made the active one in the settings, "models:done" with its "repo".
void install_model(const Emit& emit, const std::string& repo);

void ensure_tools_in_background();  // converter and probe; at most one such run, failures go to the log

// ---- What links need

// The media downloader into "bin", unless there is one at least as new as the pinned release.
base::Result<> install_ytdlp(const PieceCallback& on_piece = {}, const base::CancelFlag& cancel = {});

struct Downloader {
    fs::path program;
    std::string release;    // a date, "2026.08.19"
    bool outdated = false;  // or not able to; a better one can't be had
    bool takes_runtime() const;
};
// The newer of our own and the packaged one. Sites change fast: ours is fetched anew when both are older than
// the pinned release. One site gives its videos only to a downloader that solves its riddles.
base::Result<Downloader> find_downloader(bool solves_riddles, const PieceCallback& on_piece = {},
                                         const base::CancelFlag& cancel = {});

// What the downloader solves them with: the packaged one, else our own in "bin", fetched where the build pins
// it.
base::Result<fs::path> script_runtime(const PieceCallback& on_piece = {},
                                      const base::CancelFlag& cancel = {});

// ---- One installation at a time, whoever asks for it: the pages or a job that lacks something

void remove_unfinished_downloads();  // with which nobody has gone on for a week
bool claim_installation();           // false while another one runs
void end_installation();
bool installation_runs();
void on_installation_end(std::function<void()> wake);  // for the one who waits; joined at start

// ---- Commands of the pages. The downloads run on in the background and report by events.

base::OrderedJson models_status();  // {asr, diar, ffmpeg, ytdlp}
base::Result<> download_models(const Emit& emit);
base::Result<> download_model(const Emit& emit, const std::string& repo);
base::Result<> delete_model(const std::string& repo);  // never the active one

}  // namespace models
