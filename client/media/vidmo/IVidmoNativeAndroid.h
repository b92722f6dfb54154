#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "engine/device/Java.h"

namespace Vidmo {

/// Messages from the media player in the device maker's SDK.
enum MediaInfo : int32_t {
    MSG_PREPARED = 200,
    MSG_COMPLETED = 300,
    MSG_STOPPED = 301,
    MSG_VIDEO_SIZE_CHANGED = 400,
    MSG_VIDEO_RENDERING_START = 402,
    MSG_AUDIO_RENDERING_START = 403,
    MSG_BUFFERING_START = 500,
    MSG_BUFFERING_END = 501,
    MSG_BUFFERING_UPDATE = 502,
    MSG_SEEK_COMPLETE = 600,
    MSG_PLAYBACK_STATE_CHANGED = 700
};

/// States of the media player in the device maker's SDK.
enum MediaStatus : int32_t {
    STATE_IDLE = 0,
    STATE_INITIALIZED = 1,
    STATE_ASYNC_PREPARING = 2,
    STATE_PREPARED = 3,
    STATE_STARTED = 4,
    STATE_PAUSED = 5,
    STATE_COMPLETED = 6,
    STATE_STOPPED = 7,
    STATE_ERROR = 8,
    STATE_END = 9
};

/// Functions of the media player in the device maker's Java SDK.
///
/// The SDK sends messages on its own threads. They are queued until the main thread takes them, one at a
/// time. The surface, which receives the video, needs OpenGL: create, update and destroy it only in functions
/// that engine::render::QueueEvent() calls. vidmo_stop() ends the player, but the VidmoInstance exists until
/// its last Handle is gone.
class IVidmoNativeAndroid {
public:
    /// Passes values from the SDK's threads to the main thread.
    template <typename T>
    class Queue {
    public:
        void Add(T value) {
            std::lock_guard lock(m_lock);
            m_values.push_back(std::move(value));
        }
        /// Removes the oldest value and returns it; `std::nullopt` if the queue is empty.
        std::optional<T> Pop() {
            std::lock_guard lock(m_lock);
            if (m_values.empty()) return std::nullopt;
            std::optional<T> value = std::move(m_values.front());
            m_values.pop_front();
            return value;
        }
        void Clear() {
            std::lock_guard lock(m_lock);
            m_values.clear();
        }

    private:
        std::mutex m_lock;
        std::deque<T> m_values;
    };

    struct VidmoInstance {
        engine::JavaObject player;
        /// The video's size in pixels when it was last requested.
        int32_t videoWidth = 0, videoHeight = 0;
        Queue<int32_t> infoQueue, errorQueue;
        /// User data from the video stream (SEI messages), as raw bytes.
        Queue<std::string> seiQueue;
    };
    using Handle = std::shared_ptr<VidmoInstance>;

    /// Creates a player. Throws a JavaError if the device doesn't have the SDK.
    static Handle vidmo_init();
    static void vidmo_set_option(VidmoInstance& instance, int32_t category, const std::string& key,
                                 int64_t value);
    static int32_t vidmo_open_url(VidmoInstance& instance, const std::string& url);
    static int32_t vidmo_stop(VidmoInstance& instance);
    static int32_t vidmo_pause(VidmoInstance& instance);
    static int32_t vidmo_resume(VidmoInstance& instance);
    static int32_t vidmo_is_playing(VidmoInstance& instance);
    static int32_t vidmo_seek_to(VidmoInstance& instance, int64_t timeMs);
    static int32_t vidmo_get_duration(VidmoInstance& instance);
    static int32_t vidmo_get_current_position(VidmoInstance& instance);
    static int32_t vidmo_get_status(VidmoInstance& instance);
    static int32_t vidmo_set_volume(VidmoInstance& instance, float volume);
    static int32_t vidmo_is_looping(VidmoInstance& instance);
    /// Turns looping on if `looping` is 1, and off for any other value.
    static int32_t vidmo_set_looping(VidmoInstance& instance, int32_t looping);
    static void vidmo_enable_wanos(VidmoInstance& instance, bool enable);
    static void vidmo_set_wanos_config(VidmoInstance& instance, const std::string& config);
    static int32_t vidmo_set_yaw_and_pitch(VidmoInstance& instance, float yaw, float pitch);
    static int32_t vidmo_get_video_width(VidmoInstance& instance);
    static int32_t vidmo_get_video_height(VidmoInstance& instance);
    static int32_t vidmo_create_surface(VidmoInstance& instance);
    static void vidmo_update_tex(VidmoInstance& instance);
    /// Returns the OpenGL name of the video's texture; 0 or less if there is none.
    static int32_t vidmo_get_oes_tex(VidmoInstance& instance);
    static int32_t vidmo_destroy_surface(VidmoInstance& instance);
    /// Takes the oldest MediaInfo from its queue and returns it, or 0 if the queue is empty.
    /// vidmo_get_error() does the same for error codes.
    static int32_t vidmo_get_info(VidmoInstance& instance) { return instance.infoQueue.Pop().value_or(0); }
    static int32_t vidmo_get_error(VidmoInstance& instance) { return instance.errorQueue.Pop().value_or(0); }
    static std::optional<std::string> vidmo_get_sei(VidmoInstance& instance) {
        return instance.seiQueue.Pop();
    }
};

}  // namespace Vidmo
