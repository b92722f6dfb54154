#pragma once

#include <google/protobuf/message_lite.h>

#include <functional>
#include <list>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/world/native/Adapters.h"
#include "client/world/native/HostHandles.h"
#include "client/world/protocol/WorldEvent.h"
#include "engine/base/Text.h"

/// Replaces the native libraries for the network traffic and for the world server until it's destroyed. Notes
/// each call as a line with the C function's name and its arguments, stores the open requests, and checks
/// that buffers are released correctly.
class FakeLibrary {
public:
    /// The bytes of a response or event. Without a value, the client gets a null pointer.
    struct Bytes : std::optional<std::string> {
        Bytes() = default;
        Bytes(std::string bytes) : optional(std::move(bytes)) {}
        Bytes(const char* bytes) : optional(bytes) {}
        Bytes(const google::protobuf::MessageLite& message) : optional(message.SerializeAsString()) {}
    };

    FakeLibrary();
    ~FakeLibrary();

    /// Returns the calls since the last TakeCalls(), except those that release buffers.
    std::vector<std::string> TakeCalls() { return std::exchange(m_calls, {}); }

    /// Answers the oldest open request that was made with the C function `name`. AnswerAgain() then sends
    /// another response to the same request.
    void Answer(const std::string& name, int32_t status, const Bytes& bytes = {});
    void AnswerAgain(int32_t status, const Bytes& bytes = {}) { Call(m_last, status, bytes); }
    void AnswerAll(int32_t status) {
        while (!m_requests.empty()) Answer(m_requests.front().name, status);
    }

    /// Calls the callback for world events. `type` is the number of a WorldEventType.
    void SendWorldEvent(int32_t type, const Bytes& bytes = {}, int32_t errorCode = 0, int32_t detail = 0);
    void SendWorldEvent(Telvo::Zuzi::QEL::World::Protocol::Defines::WorldEventType type,
                        const Bytes& bytes = {}, int32_t errorCode = 0, int32_t detail = 0) {
        SendWorldEvent(static_cast<int32_t>(type), bytes, errorCode, detail);
    }
    /// Calls the callback that was set with the C function `name`, for example
    /// "world_set_friend_event_callback".
    void SendEvent(const std::string& name, int32_t type, const Bytes& bytes = {});

    /// Values that the library's getters return, by the name of the C function. Getters without an entry
    /// fail.
    std::map<std::string, std::string> values;
    uint64_t timestamp = 0;

    /// Creates a buffer that the client has to release.
    void* Buffer(const Bytes& bytes);
    size_t LiveBuffers() const { return m_buffers.size(); }
    /// Number of buffers that have been released with world_memory_free().
    int worldFrees = 0;

    /// The client's callbacks for the start of the libraries, and for their log messages. Null until the
    /// client has set them.
    frame_init_cb started = nullptr;
    frame_log_cb log = nullptr;

private:
    struct Waiting {
        std::string name;
        result_cb callback = nullptr;
        void* host = nullptr;
    };

    template <auto& Entry, typename Pointer>
    struct Stub;
    template <auto& Entry, typename R, typename... Args>
    struct Stub<Entry, R (*)(Args...)> {
        inline static const char* name;
        static R Function(Args... args) {
            std::string line = name;
            (s_now->Take(name, line, args), ...);
            s_now->m_calls.push_back(line);
            if constexpr (!std::is_void_v<R>) return s_now->Get(name, args...);
        }
    };
    template <auto& Entry>
    static void Install(const char* name) {
        using Entered = Stub<Entry, typename std::remove_reference_t<decltype(Entry)>::Pointer>;
        Entered::name = name;
        Entry = &Entered::Function;
    }

    // Take() is called with each argument of a call. It adds values to the line, and stores callbacks and the
    // pointers that callbacks get back.
    template <typename T>
    void Take(const std::string&, std::string& line, T value) {
        if constexpr (std::is_arithmetic_v<T>) line += " " + engine::ToText(value);
    }
    void Take(const std::string&, std::string& line, const char* text) {
        line += text ? " '" + std::string(text) + "'" : " null";
    }
    /// Stores an array. The next argument is its size, and then the array is added to the line: "[7,8]".
    template <typename T>
    void Take(const std::string&, std::string&, const T* first) {
        m_array = [first](int32_t size) {
            // The library accepts no null pointer, not even for an empty array.
            std::string text = first ? "[" : "null[";
            for (int32_t i = 0; i < size; ++i) text += (i ? "," : "") + std::to_string(first[i]);
            return text + "]";
        };
    }
    void Take(const std::string&, std::string& line, int32_t number) {
        const auto array = std::exchange(m_array, nullptr);
        line += " " + (array ? array(number) : engine::ToText(number));
    }
    void Take(const std::string& name, std::string&, result_cb callback) { m_last = {name, callback}; }
    void Take(const std::string&, std::string&, world_event_cb callback) { m_worldEvents = callback; }
    void Take(const std::string&, std::string&, frame_init_cb callback) { started = callback; }
    void Take(const std::string&, std::string&, frame_log_cb callback) { log = callback; }
    void Take(const std::string& name, std::string& line, void* host);

    int32_t Get(const std::string&, uint64_t* out);
    int32_t Get(const std::string&, uint32_t*) { return 0; }
    template <typename... Args>
    int32_t Get(const std::string& name, Args... args) {
        const auto last = std::tuple_cat(std::tuple<Args...>(args...));
        return Fill(name, std::get<sizeof...(Args) - 2>(last), std::get<sizeof...(Args) - 1>(last));
    }
    int32_t Fill(const std::string& name, void** buffer, int32_t* length);

    void Call(const Waiting& waiting, int32_t status, const Bytes& bytes);
    void Free(void* buffer);

    inline static FakeLibrary* s_now = nullptr;
    std::vector<std::string> m_calls;
    std::function<std::string(int32_t)> m_array;
    std::list<Waiting> m_requests;
    std::map<std::string, Waiting> m_events;
    Waiting m_last;
    world_event_cb m_worldEvents = nullptr;
    void* m_worldHost = nullptr;
    std::set<void*> m_buffers;
};
