#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <nlohmann/json.hpp>
#include <string>
#include <vector>

#include "outside/libs/include/qelb_rtc.h"
#include "outside/libs/rtc/Entrance.h"
#include "outside/libs/rtc/Frames.h"
#include "outside/libs/rtc/Speech.h"
#include "outside/libs/rtc/Studio.h"
#include "outside/libs/rtc/Voice.h"

/// One of the library's rooms: the line to it, and all that is heard from there.
///
/// The first half is used on the pumping thread and leaves the work to the studio's.
class Room {
public:
    /// Whose sounds one hears there.
    enum class Hears {
        /// Those that were subscribed.
        Chosen,
        All,
        /// Sounds that the server describes with their places in the space.
        Described
    };
    Room(Hears hears, Studio& studio, Frames& frames) : m_hears(hears), m_studio(studio), m_frames(frames) {}

    template <typename Callback>
    struct Listener {
        Callback callback = nullptr;
        void* host = nullptr;
    };
    Listener<rtc_event_cb> events;
    Listener<rtc_message_cb> messages;
    /// By user.
    std::map<uint64_t, Listener<rtc_video_cb>> pictures;

    void Start(const char* token, const char* name, uint64_t role);
    void Stop();
    void Subscribe(uint64_t user, const Placing& placing);
    /// Nothing for somebody who isn't subscribed.
    void Update(uint64_t user, const Placing& placing);
    void Unsubscribe(uint64_t user);
    /// 1 is as it was sent.
    void SetLoudness(uint64_t user, float loudness);
    void SetMuted(bool muted);
    /// Another way to silence it, with a longer fade.
    void SetEnabled(bool enabled);
    /// Where the listener is in the space, and by how many degrees it looks farther to the right than
    /// OpenAL's.
    void Listen(const std::array<float, 3>& place, float turn);
    Speech speech;

    /// What delivers the picture. It comes back by itself when nobody takes it.
    std::function<void()> Hand(uint64_t user, int width, int height, std::string_view planes);

    // --- The studio's thread

    /// All at once.
    void Clear();
    /// False when nothing is left to do.
    bool Step(float seconds, ALCcontext* context);

private:
    struct Sound {
        /// Without the whole room's muting.
        Placing placing;
        float loudness = 1;
        /// Otherwise it fades, and is forgotten then.
        bool wanted = true;
        std::unique_ptr<Voice> voice = std::make_unique<Voice>();
        /// Seconds since its last packet.
        float silence = 0;
        /// Of one that the server describes.
        std::array<float, 3> place{};
        float nearDistance = 1, volume = 1;
    };

    /// Runs it on the pumping thread, unless the room was left before.
    void Report(std::function<void()> delivery);
    /// On the line's thread. Dropped when the studio is too far behind.
    void Take(std::string& message);
    void Receive(std::string& message);
    /// Somebody speaks whom nobody had to subscribe.
    void Welcome(uint64_t user);
    void Read(const nlohmann::json& head);
    void DeliverEvent(int type, uint64_t data) const;
    void DeliverMessage(const std::string& text) const;
    void Describe(const nlohmann::json& sounds);
    /// Tells the server whom one hears.
    void Choose();
    void Aim(Sound& sound, float seconds) const;
    void Place(Sound& sound) const;

    const Hears m_hears;
    Studio& m_studio;
    Frames& m_frames;
    /// On the pumping thread: counts up with each start and stop.
    uint64_t m_session = 0;

    std::mutex m_mutex;
    std::vector<std::string> m_arrived;
    size_t m_arrivedBytes = 0;

    std::unique_ptr<Entrance> m_entrance;
    uint64_t m_joinedSession = 0;
    bool m_joined = false, m_muted = false;
    /// Described sounds wait for it.
    bool m_enabled = m_hears != Hears::Described;
    std::map<uint64_t, Sound> m_sounds;
    std::array<float, 3> m_ears{};
    float m_turn = 0;
};
