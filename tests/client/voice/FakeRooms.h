#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "client/voice/rooms/RtcAdapters.h"
#include "engine/base/Text.h"

/// Stands in for the library for rooms while it lives: writes every call down as a line of C name and
/// arguments, and keeps the callbacks. Sound and places that come again and again are only counted.
class FakeRooms {
public:
    FakeRooms();
    ~FakeRooms();

    /// Since the last time it was asked.
    std::vector<std::string> TakeCalls() { return std::exchange(m_calls, {}); }
    /// Of one function, by its C name.
    int Count(const std::string& name) const {
        const auto found = m_counts.find(name);
        return found == m_counts.end() ? 0 : found->second;
    }

    struct Heard {
        void* callback = nullptr;
        void* host = nullptr;
    };
    /// `name`: the function that set the callback.
    const Heard& Callback(const std::string& name) { return m_callbacks[name]; }
    void Event(const std::string& name, int32_t type) {
        const Heard& heard = Callback(name);
        reinterpret_cast<rtc_event_cb>(heard.callback)(type, 0, heard.host);
    }

    /// What a start answers.
    int32_t answer = 0;
    /// The last frame of sound.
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
            if constexpr (!std::is_void_v<R>) return s_now->answer;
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
    std::map<std::string, Heard> m_callbacks;
};
