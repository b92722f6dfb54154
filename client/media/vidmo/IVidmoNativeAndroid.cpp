#include "client/media/vidmo/IVidmoNativeAndroid.h"

#include "engine/base/Log.h"

namespace Vidmo {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

namespace {

using Handle = IVidmoNativeAndroid::Handle;
using Instance = IVidmoNativeAndroid::VidmoInstance;

constexpr const char* PlayerClass = "com.telvo.cloud.media.player.TLCloudMediaPlayer";
/// If the SDK reports this error code, the actual code is in the listener's next argument.
constexpr int32_t CodeIsExtra = -10000;

using OnMessage = void (*)(Instance& record, const JavaArguments& arguments);

/// Creates a Java listener of the type `name`, whose only method calls `onMessage`. The SDK calls listeners
/// on its own threads. It may keep them longer than the VidmoInstance exists, so they hold only a weak
/// pointer to it.
JavaObject MakeListener(const Handle& handle, const std::string& name, const std::string& method,
                        OnMessage onMessage) {
    const std::weak_ptr<Instance> weakRecord = handle;
    const auto onCall = [weakRecord, onMessage](const JavaArguments& arguments) {
        if (const Handle record = weakRecord.lock()) onMessage(*record, arguments);
        return JavaValue(true);
    };
    return JavaObject("com.telvo.cloud.media.player.IMediaPlayer$" + name, {{method, onCall}});
}

// Handlers for the SDK's messages. Argument 0 is the Java player, the message follows.

void OnPlayerInfo(Instance& record, const JavaArguments& arguments) {
    record.infoQueue.Add(arguments.At<int32_t>(1));
}
void OnPlayerError(Instance& record, const JavaArguments& arguments) {
    const int32_t code = arguments.At<int32_t>(1);
    record.errorQueue.Add(code == CodeIsExtra ? arguments.At<int32_t>(2) : code);
}
void OnPlayerSei(Instance& record, const JavaArguments& arguments) {
    record.seiQueue.Add(arguments.At<std::string>(1));
}

}  // namespace

Handle IVidmoNativeAndroid::vidmo_init() {
    const auto handle = std::make_shared<VidmoInstance>();
    handle->player = engine::java::New(PlayerClass, engine::java::CurrentActivity());
    handle->player.Call("setOnInfoListener", MakeListener(handle, "OnInfoListener", "onInfo", &OnPlayerInfo));
    handle->player.Call("setOnErrorListener",
                        MakeListener(handle, "OnErrorListener", "onError", &OnPlayerError));
    handle->player.Call("setOnSEIListener", MakeListener(handle, "OnSEIListener", "onSEI", &OnPlayerSei));
    return handle;
}

void IVidmoNativeAndroid::vidmo_set_option(VidmoInstance& record, int32_t category, const std::string& key,
                                           int64_t value) {
    record.player.Call("setOption", category, key, value);
}

int32_t IVidmoNativeAndroid::vidmo_open_url(VidmoInstance& record, const std::string& url) {
    record.player.Call("setDataSource", url);
    return record.player.Call<int32_t>("prepareAsyncOrbix");
}

int32_t IVidmoNativeAndroid::vidmo_stop(VidmoInstance& record) {
    // Release the player even if it can't be stopped.
    for (const char* method : {"stop", "release"})
        engine::CatchAndLog("The cloud player", [&] { record.player.Call(method); });
    record.infoQueue.Clear();
    record.errorQueue.Clear();
    record.seiQueue.Clear();
    return 0;
}

int32_t IVidmoNativeAndroid::vidmo_pause(VidmoInstance& record) {
    record.player.Call("pause");
    return 0;
}
int32_t IVidmoNativeAndroid::vidmo_resume(VidmoInstance& record) {
    record.player.Call("start");
    return 0;
}
int32_t IVidmoNativeAndroid::vidmo_is_playing(VidmoInstance& record) {
    return record.player.Call<bool>("isPlaying");
}
int32_t IVidmoNativeAndroid::vidmo_seek_to(VidmoInstance& record, int64_t timeMs) {
    record.player.Call("seekTo", timeMs);
    return 0;
}
int32_t IVidmoNativeAndroid::vidmo_get_duration(VidmoInstance& record) {
    return static_cast<int32_t>(record.player.Call<int64_t>("getDuration"));
}
int32_t IVidmoNativeAndroid::vidmo_get_current_position(VidmoInstance& record) {
    return static_cast<int32_t>(record.player.Call<int64_t>("getCurrentPosition"));
}
int32_t IVidmoNativeAndroid::vidmo_get_status(VidmoInstance& record) {
    return record.player.Call<int32_t>("getPlayerState");
}
int32_t IVidmoNativeAndroid::vidmo_set_volume(VidmoInstance& record, float volume) {
    record.player.Call("setVolume", volume, volume);
    return 0;
}
int32_t IVidmoNativeAndroid::vidmo_is_looping(VidmoInstance& record) {
    return record.player.Call<bool>("isLooping");
}
int32_t IVidmoNativeAndroid::vidmo_set_looping(VidmoInstance& record, int32_t looping) {
    record.player.Call("setLooping", looping == 1);
    return 0;
}
void IVidmoNativeAndroid::vidmo_enable_wanos(VidmoInstance& record, bool enable) {
    record.player.Call("enableWanos", enable);
}
void IVidmoNativeAndroid::vidmo_set_wanos_config(VidmoInstance& record, const std::string& config) {
    record.player.Call("setWanosConfig", config);
}
int32_t IVidmoNativeAndroid::vidmo_set_yaw_and_pitch(VidmoInstance& record, float yaw, float pitch) {
    return record.player.Call<int32_t>("setYawAndPitch", yaw, pitch);
}
int32_t IVidmoNativeAndroid::vidmo_get_video_width(VidmoInstance& record) {
    record.videoWidth = record.player.Call<int32_t>("getVideoWidth");
    return record.videoWidth;
}
int32_t IVidmoNativeAndroid::vidmo_get_video_height(VidmoInstance& record) {
    record.videoHeight = record.player.Call<int32_t>("getVideoHeight");
    return record.videoHeight;
}
int32_t IVidmoNativeAndroid::vidmo_create_surface(VidmoInstance& record) {
    return record.player.Call<int32_t>("createSurfaceForOrbix");
}
void IVidmoNativeAndroid::vidmo_update_tex(VidmoInstance& record) { record.player.Call("updateTexForOrbix"); }
int32_t IVidmoNativeAndroid::vidmo_get_oes_tex(VidmoInstance& record) {
    return record.player.Call<int32_t>("getOesTexForOribx");
}
int32_t IVidmoNativeAndroid::vidmo_destroy_surface(VidmoInstance& record) {
    return record.player.Call<int32_t>("destroySurfaceForOrbix");
}

}  // namespace Vidmo
