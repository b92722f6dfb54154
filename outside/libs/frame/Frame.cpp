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

struct State {
    std::mutex mutex;
    std::vector<std::function<void()>> queue;
    bool delivering = false;
    std::map<std::string, std::string> options;
    std::atomic<frame_log_cb> log{nullptr};
    std::atomic<int> buffers{0};
    int failures = 0, failureCode = 1;

    State() {
        if (const char* times = std::getenv("QELB_FAIL_STARTS")) failures = std::atoi(times);
    }
};

State& TheState() {
    static State& state = *new State;
    return state;
}

}  // namespace

namespace qelb {

void Post(std::function<void()> delivery) {
    std::lock_guard lock(TheState().mutex);
    TheState().queue.push_back(std::move(delivery));
}

void* NewBuffer(const std::optional<std::string>& bytes) {
    if (!bytes) return nullptr;
    void* buffer = std::malloc(bytes->size() + 1);
    std::memcpy(buffer, bytes->c_str(), bytes->size() + 1);
    ++TheState().buffers;
    return buffer;
}

void Release(void* buffer) {
    if (buffer) --TheState().buffers;
    std::free(buffer);
}

std::string Option(const std::string& name) {
    std::lock_guard lock(TheState().mutex);
    const auto found = TheState().options.find(name);
    return found == TheState().options.end() ? "" : found->second;
}

void Log(int level, const std::string& line) {
    Post([level, line] {
        if (const frame_log_cb log = TheState().log)
            log(level, NewBuffer(line), static_cast<int32_t>(line.size()));
    });
}

}  // namespace qelb

extern "C" {

void frame_init(const char* options, frame_init_cb cb) {
    State& state = TheState();
    int code = 0;
    if (state.failures > 0) {
        --state.failures;
        code = state.failureCode;
    }
    const auto json = nlohmann::json::parse(options ? options : "", nullptr, false);
    if (!json.is_object()) code = 2;
    if (code == 0) {
        std::lock_guard lock(state.mutex);
        state.options.clear();
        for (const auto& [name, value] : json.items()) {
            if (value.is_string()) state.options[name] = value.get<std::string>();
        }
    }
    qelb::Post([cb, code] {
        if (cb) cb(code);
    });
}

void frame_update(void) {
    State& state = TheState();
    // If a callback of this function calls frame_update() again, return at once: callbacks never run inside
    // each other.
    if (state.delivering) return;
    std::vector<std::function<void()>> due;
    {
        std::lock_guard lock(state.mutex);
        due.swap(state.queue);
    }
    state.delivering = true;
    for (const auto& delivery : due) delivery();
    state.delivering = false;
}

void frame_uninit(void) {
    std::vector<std::function<void()>> dropped;
    std::lock_guard lock(TheState().mutex);
    dropped.swap(TheState().queue);
}

void frame_memory_free(void* buffer) { qelb::Release(buffer); }

// Ignores the data, which help a server to detect fraud: the local server doesn't do that.
void frame_set_risk(const char*) {}

void frame_set_log_callback(frame_log_cb cb) { TheState().log = cb; }

void qelb_fail_starts(int32_t times, int32_t code) {
    TheState().failures = times;
    TheState().failureCode = code;
}

int32_t qelb_live_buffers(void) { return TheState().buffers; }

}  // extern "C"
