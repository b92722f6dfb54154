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

using OnMessage = void (*)(Instance& instance, const JavaArguments& arguments);

/// Creates a Java listener of the type `name`, whose only method calls `onMessage`. The SDK calls listeners
/// on its own threads. It may keep them longer than the VidmoInstance exists, so they hold only a weak
/// pointer to it.
JavaObject MakeListener(const Handle& handle, const std::string& name, const std::string& method,
                        OnMessage onMessage) {
    const std::weak_ptr<Instance> weakInstance = handle;
    const auto onCall = [weakInstance, onMessage](const JavaArguments& arguments) {
        if (const Handle instance = weakInstance.lock()) onMessage(*instance, arguments);
        // The methods of the SDK's listeners return a bool.
        return JavaValue(true);
    };
    return JavaObject("com.telvo.cloud.media.player.IMediaPlayer$" + name, {{method, onCall}});
}

// Handlers for the SDK's messages. Argument 0 is the Java player, the message follows.

void OnPlayerInfo(Instance& instance, const JavaArguments& arguments) {
    instance.infoQueue.Add(arguments.At<int32_t>(1));
}
void OnPlayerError(Instance& instance, const JavaArguments& arguments) {
    const int32_t code = arguments.At<int32_t>(1);
    instance.errorQueue.Add(code == CodeIsExtra ? arguments.At<int32_t>(2) : code);
}
void OnPlayerSei(Instance& instance, const JavaArguments& arguments) {
    instance.seiQueue.Add(arguments.At<std::string>(1));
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

void IVidmoNativeAndroid::vidmo_set_option(VidmoInstance& instance, int32_t category, const std::string& key,
                                           int64_t value) {
    instance.player.Call("setOption", category, key, value);
}

int32_t IVidmoNativeAndroid::vidmo_open_url(VidmoInstance& instance, const std::string& url) {
    instance.player.Call("setDataSource", url);
    return instance.player.Call<int32_t>("prepareAsyncOrbix");
}

int32_t IVidmoNativeAndroid::vidmo_stop(VidmoInstance& instance) {
    // Call "release" even if "stop" throws an exception.
    for (const char* method : {"stop", "release"})
        engine::CatchAndLog("The cloud player", [&] { instance.player.Call(method); });
    instance.infoQueue.Clear();
    instance.errorQueue.Clear();
    instance.seiQueue.Clear();
    return 0;
}

int32_t IVidmoNativeAndroid::vidmo_pause(VidmoInstance& instance) {
    instance.player.Call("pause");
    return 0;
}
int32_t IVidmoNativeAndroid::vidmo_resume(VidmoInstance& instance) {
    instance.player.Call("start");
    return 0;
}
int32_t IVidmoNativeAndroid::vidmo_is_playing(VidmoInstance& instance) {
    return instance.player.Call<bool>("isPlaying");
}
int32_t IVidmoNativeAndroid::vidmo_seek_to(VidmoInstance& instance, int64_t timeMs) {
    instance.player.Call("seekTo", timeMs);
    return 0;
}
int32_t IVidmoNativeAndroid::vidmo_get_duration(VidmoInstance& instance) {
    return static_cast<int32_t>(instance.player.Call<int64_t>("getDuration"));
}
int32_t IVidmoNativeAndroid::vidmo_get_current_position(VidmoInstance& instance) {
    return static_cast<int32_t>(instance.player.Call<int64_t>("getCurrentPosition"));
}
int32_t IVidmoNativeAndroid::vidmo_get_status(VidmoInstance& instance) {
    return instance.player.Call<int32_t>("getPlayerState");
}
int32_t IVidmoNativeAndroid::vidmo_set_volume(VidmoInstance& instance, float volume) {
    instance.player.Call("setVolume", volume, volume);
    return 0;
}
int32_t IVidmoNativeAndroid::vidmo_is_looping(VidmoInstance& instance) {
    return instance.player.Call<bool>("isLooping");
}
int32_t IVidmoNativeAndroid::vidmo_set_looping(VidmoInstance& instance, int32_t looping) {
    instance.player.Call("setLooping", looping == 1);
    return 0;
}
void IVidmoNativeAndroid::vidmo_enable_wanos(VidmoInstance& instance, bool enable) {
    instance.player.Call("enableWanos", enable);
}
void IVidmoNativeAndroid::vidmo_set_wanos_config(VidmoInstance& instance, const std::string& config) {
    instance.player.Call("setWanosConfig", config);
}
int32_t IVidmoNativeAndroid::vidmo_set_yaw_and_pitch(VidmoInstance& instance, float yaw, float pitch) {
    return instance.player.Call<int32_t>("setYawAndPitch", yaw, pitch);
}
int32_t IVidmoNativeAndroid::vidmo_get_video_width(VidmoInstance& instance) {
    instance.videoWidth = instance.player.Call<int32_t>("getVideoWidth");
    return instance.videoWidth;
}
int32_t IVidmoNativeAndroid::vidmo_get_video_height(VidmoInstance& instance) {
    instance.videoHeight = instance.player.Call<int32_t>("getVideoHeight");
    return instance.videoHeight;
}
int32_t IVidmoNativeAndroid::vidmo_create_surface(VidmoInstance& instance) {
    return instance.player.Call<int32_t>("createSurfaceForOrbix");
}
void IVidmoNativeAndroid::vidmo_update_tex(VidmoInstance& instance) {
    instance.player.Call("updateTexForOrbix");
}
int32_t IVidmoNativeAndroid::vidmo_get_oes_tex(VidmoInstance& instance) {
    return instance.player.Call<int32_t>("getOesTexForOribx");
}
int32_t IVidmoNativeAndroid::vidmo_destroy_surface(VidmoInstance& instance) {
    return instance.player.Call<int32_t>("destroySurfaceForOrbix");
}

}  // namespace Vidmo
