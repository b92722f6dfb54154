#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "engine/device/Java.h"

namespace Vidmo {

/// What the cloud player reports.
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

/// What the cloud player is doing.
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

/// The maker's cloud player, call by call.
///
/// The SDK reports on threads of its own; what it says waits in queues for the main thread, which takes it
/// out one by one. The two surface calls belong to the thread that draws. A record lives as long as anybody
/// uses it, and vidmo_stop() ends its player.
class IVidmoNativeAndroid {
public:
    /// What one of the SDK's threads leaves for the main one.
    template <typename T>
    class Queue {
    public:
        void Add(T value) {
            std::lock_guard lock(m_lock);
            m_values.push_back(std::move(value));
        }
        /// The oldest; none when there is nothing.
        std::optional<T> Take() {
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
        /// As last read.
        int32_t videoWidth = 0, videoHeight = 0;
        Queue<int32_t> infoQueue, errorQueue;
        /// Bytes from the stream, unchanged.
        Queue<std::string> seiQueue;
    };
    using Handle = std::shared_ptr<VidmoInstance>;

    /// Throws a JavaError where there is no such SDK.
    static Handle vidmo_init();
    static void vidmo_set_option(VidmoInstance& record, int32_t category, const std::string& key,
                                 int64_t value);
    static int32_t vidmo_open_url(VidmoInstance& record, const std::string& url);
    static int32_t vidmo_stop(VidmoInstance& record);
    static int32_t vidmo_pause(VidmoInstance& record);
    static int32_t vidmo_resume(VidmoInstance& record);
    static int32_t vidmo_is_playing(VidmoInstance& record);
    static int32_t vidmo_seek_to(VidmoInstance& record, int64_t timeMs);
    static int32_t vidmo_get_duration(VidmoInstance& record);
    static int32_t vidmo_get_current_position(VidmoInstance& record);
    static int32_t vidmo_get_status(VidmoInstance& record);
    static int32_t vidmo_set_volume(VidmoInstance& record, float volume);
    static int32_t vidmo_is_looping(VidmoInstance& record);
    /// Only 1 turns it on.
    static int32_t vidmo_set_looping(VidmoInstance& record, int32_t looping);
    static void vidmo_enable_wanos(VidmoInstance& record, bool enable);
    static void vidmo_set_wanos_config(VidmoInstance& record, const std::string& config);
    static int32_t vidmo_set_yaw_and_pitch(VidmoInstance& record, float yaw, float pitch);
    static int32_t vidmo_get_video_width(VidmoInstance& record);
    static int32_t vidmo_get_video_height(VidmoInstance& record);
    static int32_t vidmo_create_surface(VidmoInstance& record);
    static void vidmo_update_tex(VidmoInstance& record);
    /// 0 or less while there is none.
    static int32_t vidmo_get_oes_tex(VidmoInstance& record);
    static int32_t vidmo_destroy_surface(VidmoInstance& record);
    /// 0 when nothing waits; so does vidmo_get_error.
    static int32_t vidmo_get_info(VidmoInstance& record) { return record.infoQueue.Take().value_or(0); }
    static int32_t vidmo_get_error(VidmoInstance& record) { return record.errorQueue.Take().value_or(0); }
    static std::optional<std::string> vidmo_get_sei(VidmoInstance& record) { return record.seiQueue.Take(); }
};

}  // namespace Vidmo
