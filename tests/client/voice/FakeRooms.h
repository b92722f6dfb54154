#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "client/voice/rooms/RtcAdapters.h"
#include "engine/base/Text.h"

/// Replaces the native library for voice rooms until it's destroyed. Notes each call as a line with the C
/// function's name and its arguments, and stores the callbacks. The frequent calls for sound and positions
/// are only counted.
class FakeRooms {
public:
    FakeRooms();
    ~FakeRooms();

    /// Returns the calls since the last TakeCalls().
    std::vector<std::string> TakeCalls() { return std::exchange(m_calls, {}); }
    /// Returns how often the C function `name` has been called.
    int Count(const std::string& name) const {
        const auto found = m_counts.find(name);
        return found == m_counts.end() ? 0 : found->second;
    }
    /// Returns the line of the latest call of the C function `name`, even if it's only counted.
    const std::string& LatestCall(const std::string& name) { return m_latestCalls[name]; }

    /// A callback, and the pointer that the client gets back with each of its calls.
    struct Listener {
        void* callback = nullptr;
        void* host = nullptr;
    };
    /// Returns the callback that was set with the C function `name`.
    const Listener& Callback(const std::string& name) { return m_callbacks[name]; }
    /// Sends an event to the callback that was set with the C function `name`. Type 100 means that the room
    /// was joined.
    void SendEvent(const std::string& name, int32_t type) {
        const Listener& listener = Callback(name);
        reinterpret_cast<rtc_event_cb>(listener.callback)(type, /*data=*/0, listener.host);
    }
    /// Sends a text message to the client's callback for the near room. `text` is a buffer that the client
    /// must release. `host` tells the client which room the message is for.
    void SendNearRoomMessage(void* text, int32_t length, void* host) {
        const Listener& listener = Callback("rtc_nearroom_set_message_callback");
        reinterpret_cast<rtc_message_cb>(listener.callback)(text, length, host);
    }

    /// Return value of the fake C functions, for example of those that start a room.
    int32_t result = 0;
    /// The last frame of sound that the client has sent.
    std::string sound;

private:
    template <auto& Entry, typename Pointer>
    struct Stub;
    template <auto& Entry, typename R, typename... Args>
    struct Stub<Entry, R (*)(Args...)> {
        inline static const char* name;
        static R Function(Args... args) {
            std::string line = name;
            s_now->m_last = name;
            (s_now->Take(line, args), ...);
            s_now->Note(line);
            if constexpr (!std::is_void_v<R>) return s_now->result;
        }
    };
    template <auto& Entry>
    static void Install(const char* name) {
        using Entered = Stub<Entry, typename std::remove_reference_t<decltype(Entry)>::Pointer>;
        Entered::name = name;
        Entry = &Entered::Function;
    }

    template <typename T>
    void Take(std::string& line, T value) {
        if constexpr (std::is_arithmetic_v<T>)
            line += " " + engine::ToText(value);
        else
            m_callbacks[m_last].callback = reinterpret_cast<void*>(value);
    }
    void Take(std::string& line, const char* text) { line += " " + std::string(text); }
    void Take(std::string&, void* host) { m_callbacks[m_last].host = host; }
    void Take(std::string&, const void* data) { sound.assign(static_cast<const char*>(data), 960); }
    void Note(const std::string& line);

    inline static FakeRooms* s_now = nullptr;
    std::string m_last;
    std::vector<std::string> m_calls;
    std::map<std::string, int> m_counts;
    std::map<std::string, std::string> m_latestCalls;
    std::map<std::string, Listener> m_callbacks;
};
