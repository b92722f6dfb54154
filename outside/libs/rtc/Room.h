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
#include "outside/libs/rtc/AudioThread.h"
#include "outside/libs/rtc/FramePool.h"
#include "outside/libs/rtc/RoomConnection.h"
#include "outside/libs/rtc/Voice.h"
#include "outside/libs/rtc/VoiceEncoder.h"

/// The client's side of a voice room on the server: the connection to the room, and everything that is heard
/// from there.
///
/// Call the functions above the line "On the audio thread" on the thread that calls frame_update(), unless
/// their comment says otherwise. They only queue work for the audio thread.
class Room {
public:
    /// Which sounds the user hears in a room.
    enum class Hears {
        /// Only the voices of subscribed users.
        Chosen,
        All,
        /// Sounds that the server describes, with their positions in the space.
        Described
    };
    Room(Hears hears, AudioThread& audioThread, FramePool& frames)
        : m_hears(hears), m_audioThread(audioThread), m_frames(frames) {}

    template <typename Callback>
    struct Listener {
        Callback callback = nullptr;
        void* host = nullptr;
    };
    Listener<rtc_event_cb> events;
    Listener<rtc_message_cb> messages;
    /// The callbacks for video frames, by user.
    std::map<uint64_t, Listener<rtc_video_cb>> videoListeners;

    void Start(const char* token, const char* name, uint64_t role);
    void Stop();
    void Subscribe(uint64_t user, const Placing& placing);
    /// Updates the position and volume of a user. Does nothing if the user isn't subscribed.
    void UpdatePlacing(uint64_t user, const Placing& placing);
    void Unsubscribe(uint64_t user);
    /// Sets the volume of a user's voice. 1 is the original volume.
    void SetLoudness(uint64_t user, float loudness);
    void SetMuted(bool muted);
    /// Turns the room's sound on or off, with a slower fade than SetMuted().
    void SetEnabled(bool enabled);
    /// Sets the listener's position in the space. `turn`: direction in which the listener looks, in degrees
    /// to the right of the direction of OpenAL's own listener.
    void SetListenerPose(const std::array<float, 3>& place, float turn);
    VoiceEncoder encoder;

    /// Returns a function that passes the video frame to the callback for `user` in `videoListeners`, or
    /// releases the frame if there is no such callback. May be called on any thread. The returned function
    /// must run on the thread that calls frame_update().
    std::function<void()> FrameDelivery(uint64_t user, int width, int height, std::string_view planes);

    // --- On the audio thread

    /// Leaves the room and removes all sounds, without fading.
    void Clear();
    /// Handles received messages, sends the user's speech and updates all sounds. `seconds`: time since the
    /// last step. Returns false if there is nothing left to do.
    bool Update(float seconds, ALCcontext* context);

private:
    struct Sound {
        /// Position and volume, before the room's muting is applied.
        Placing placing;
        float loudness = 1;
        /// If false, the sound fades out and is removed.
        bool wanted = true;
        std::unique_ptr<Voice> voice = std::make_unique<Voice>();
        /// Seconds since the last packet with this sound.
        float silence = 0;
        /// The next three fields are for sounds that the server describes. `nearDistance`: distance in metres
        /// up to which the sound has its full volume.
        std::array<float, 3> place{};
        float nearDistance = 1, volume = 1;
    };

    /// Runs `delivery` in the next frame_update(), unless the room has been left by then.
    void PostDelivery(std::function<void()> delivery);
    /// Queues a message for the audio thread, or drops it if too many are waiting. Called on the connection's
    /// thread.
    void QueueMessage(std::string& message);
    void HandleQueuedMessages();
    void HandleMessage(std::string& message);
    /// Passes a received video frame on to the client. `picture`: width, height and planes.
    void DeliverPicture(uint64_t user, std::string_view picture);
    /// Sends what the user has said since the last step.
    void SendPackets();
    /// Updates all sounds, and removes those that have faded out.
    void UpdateSounds(float seconds, ALCcontext* context);
    /// Starts to play the voice of a user who has begun to speak. Only for rooms in which all users are
    /// heard.
    void AddSpeaker(uint64_t user);
    void HandleJson(const nlohmann::json& head);
    void DeliverEvent(int type, uint64_t data) const;
    void DeliverMessage(const std::string& text) const;
    void AddDescribedSounds(const nlohmann::json& descriptions);
    /// Starts to play a sound that the server describes, or updates it. Throws a json::exception if the
    /// description is incomplete.
    void AddDescribedSound(const nlohmann::json& description);
    /// Tells the server which users the client wants to hear.
    void SendSubscriptions();
    /// Lets the sound change smoothly to its position and volume, or to silence if it shouldn't be heard.
    void FadeToTarget(Sound& sound, float seconds) const;
    /// Calculates where a described sound comes from, as heard from the listener's position.
    void PositionSound(Sound& sound) const;

    const Hears m_hears;
    AudioThread& m_audioThread;
    FramePool& m_frames;
    /// Number that changes with each start and stop. Deliveries that carry an earlier number are dropped. Use
    /// this only on the thread that calls frame_update().
    uint64_t m_session = 0;

    /// Protects the messages that wait for the audio thread. `m_arrivedBytes`: how much memory they take.
    std::mutex m_mutex;
    std::vector<std::string> m_arrived;
    size_t m_arrivedBytes = 0;

    std::unique_ptr<RoomConnection> m_connection;
    /// Value of `m_session` for which the audio thread has opened the connection.
    uint64_t m_joinedSession = 0;
    /// `m_joined`: whether the room was joined since the last start.
    bool m_joined = false, m_muted = false;
    /// Described sounds are off until SetEnabled(true).
    bool m_enabled = m_hears != Hears::Described;
    std::map<uint64_t, Sound> m_sounds;
    /// The listener's position and direction, as passed to SetListenerPose().
    std::array<float, 3> m_listenerPlace{};
    float m_listenerTurn = 0;
};
