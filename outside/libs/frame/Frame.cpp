#include "outside/libs/frame/Frame.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <nlohmann/json.hpp>
#include <vector>

#include "outside/libs/include/qelb_frame.h"
#include "outside/libs/include/qelb_test.h"

namespace {

/// Codes for the callback of frame_init().
constexpr int Success = 0, InvalidOptions = 2;

struct State {
    /// Protects `queue` and `options`.
    std::mutex mutex;
    /// What the next frame_update() runs.
    std::vector<std::function<void()>> queue;
    /// Whether frame_update() is running the callbacks.
    bool isDelivering = false;
    /// The strings that were passed to frame_init(), by name.
    std::map<std::string, std::string> options;
    std::atomic<frame_log_cb> log{nullptr};
    /// Number of buffers that were handed out and not released yet.
    std::atomic<int> liveBuffers{0};
    /// For tests: the next `failingStarts` calls of frame_init() fail with `failureCode`.
    int failingStarts = 0, failureCode = 1;

    State() {
        if (const char* times = std::getenv("QELB_FAIL_STARTS")) failingStarts = std::atoi(times);
    }
};

State& TheState() {
    // Never destroyed: threads of the other libraries may still call this one while the process ends.
    static State& state = *new State;
    return state;
}

void StoreOptions(const nlohmann::json& options) {
    State& state = TheState();
    std::lock_guard lock(state.mutex);
    state.options.clear();
    for (const auto& [name, value] : options.items()) {
        // An option can be null: Option() then returns an empty string.
        if (value.is_string()) state.options[name] = value.get<std::string>();
    }
}

}  // namespace

namespace qelb {

void Post(std::function<void()> delivery) {
    std::lock_guard lock(TheState().mutex);
    TheState().queue.push_back(std::move(delivery));
}

void* NewBuffer(const std::optional<std::string>& bytes) {
    if (!bytes) return nullptr;

    // Copy the terminating zero, too, so that even an empty string gets a buffer.
    const size_t size = bytes->size() + 1;
    void* buffer = std::malloc(size);
    std::memcpy(buffer, bytes->c_str(), size);
    // Count the buffers in use, so that tests find those that nobody releases.
    ++TheState().liveBuffers;
    return buffer;
}

void Release(void* buffer) {
    if (buffer) --TheState().liveBuffers;
    std::free(buffer);
}

std::string Option(const std::string& name) {
    std::lock_guard lock(TheState().mutex);
    const auto found = TheState().options.find(name);
    return found == TheState().options.end() ? "" : found->second;
}

void Log(int level, const std::string& line) {
    // Like all callbacks of the client, the one for log lines runs inside frame_update().
    Post([level, line] {
        if (const frame_log_cb log = TheState().log)
            log(level, NewBuffer(line), static_cast<int32_t>(line.size()));
    });
}

}  // namespace qelb

extern "C" {

void frame_init(const char* options, frame_init_cb cb) {
    State& state = TheState();
    int code = Success;
    // Tests can make a start fail.
    if (state.failingStarts > 0) {
        --state.failingStarts;
        code = state.failureCode;
    }

    const auto json = nlohmann::json::parse(options ? options : "", nullptr, /*allow_exceptions=*/false);
    if (!json.is_object()) code = InvalidOptions;
    if (code == Success) StoreOptions(json);

    qelb::Post([cb, code] {
        if (cb) cb(code);
    });
}

void frame_update(void) {
    State& state = TheState();
    // If a callback of this function calls frame_update() again, return at once: callbacks never run inside
    // each other.
    if (state.isDelivering) return;

    // Take the whole queue: what the callbacks add to it has to wait for the next call.
    std::vector<std::function<void()>> due;
    {
        std::lock_guard lock(state.mutex);
        due.swap(state.queue);
    }

    state.isDelivering = true;
    for (const auto& delivery : due) delivery();
    state.isDelivering = false;
}

void frame_uninit(void) {
    // Drop the waiting callbacks. They're declared before the lock, so that they're destroyed after the mutex
    // is unlocked: this also destroys what they have captured, which runs other code.
    std::vector<std::function<void()>> dropped;
    std::lock_guard lock(TheState().mutex);
    dropped.swap(TheState().queue);
}

void frame_memory_free(void* buffer) { qelb::Release(buffer); }

// Ignores the data, which help a server to detect fraud: the local server doesn't do that.
void frame_set_risk(const char*) {}

void frame_set_log_callback(frame_log_cb cb) { TheState().log = cb; }

void qelb_fail_starts(int32_t times, int32_t code) {
    TheState().failingStarts = times;
    TheState().failureCode = code;
}

int32_t qelb_live_buffers(void) { return TheState().liveBuffers; }

}  // extern "C"
