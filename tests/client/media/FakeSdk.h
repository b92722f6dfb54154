#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "client/media/vidmo/IVidmoNativeAndroid.h"
#include "engine/base/Text.h"

namespace Vidmo {

/// Fake of the media player in the device's SDK. It does nothing by itself: tests change its state and send
/// its reports. `calls` has what the client has called, except for queries and for settings that change in
/// each frame.
struct FakeSdkPlayer {
    int32_t state = STATE_IDLE, texture = 0, width = 0, height = 0;
    int64_t duration = 60000, position = 0;
    float yaw = -1, pitch = -1;
    std::vector<std::string> calls;
    engine::JavaObject onInfo, onError, onSei;

    std::vector<std::string> TakeCalls() { return std::exchange(calls, {}); }
    void Report(int32_t info) { onInfo.Call("onInfo", engine::JavaObject(), info, 0); }
    void SetState(int32_t newState) {
        state = newState;
        Report(MSG_PLAYBACK_STATE_CHANGED);
    }
};

/// Replaces the SDK's media player for one test. Its players do nothing until the test changes their state.
class FakeSdk {
public:
    using Players = std::vector<std::shared_ptr<FakeSdkPlayer>>;

    FakeSdk() {
        // Load the device's Java classes now, so that the ones below replace them.
        engine::java::HasClass("");
        engine::java::RegisterClass("com.telvo.ostrel.Player",
                                    {{"currentActivity", [](const engine::JavaArguments&) {
                                          return engine::JavaValue(engine::JavaObject("Activity", {}));
                                      }}});
        engine::java::RegisterClass("com.telvo.cloud.media.player.TLCloudMediaPlayer",
                                    {{"new", [players = players](const engine::JavaArguments&) {
                                          players->push_back(std::make_shared<FakeSdkPlayer>());
                                          return engine::JavaValue(Make(players->back()));
                                      }}});
    }
    /// Returns the player that the client has created last.
    FakeSdkPlayer& LastPlayer() { return *players->back(); }

    const std::shared_ptr<Players> players = std::make_shared<Players>();

private:
    static engine::JavaObject Make(const std::shared_ptr<FakeSdkPlayer>& p) {
        using engine::JavaArguments;
        using engine::JavaValue;
        engine::JavaObject::Methods methods;
        const auto on = [&](const char* name, auto answer) {
            methods[name] = [p, answer](const JavaArguments& with) -> JavaValue {
                if constexpr (std::is_void_v<decltype(answer(*p, with))>) {
                    answer(*p, with);
                    return {};
                } else {
                    return answer(*p, with);
                }
            };
        };
        using P = FakeSdkPlayer;
        using A = const JavaArguments&;
        on("setOnInfoListener", [](P& p, A with) { p.onInfo = with.At<engine::JavaObject>(0); });
        on("setOnErrorListener", [](P& p, A with) { p.onError = with.At<engine::JavaObject>(0); });
        on("setOnSEIListener", [](P& p, A with) { p.onSei = with.At<engine::JavaObject>(0); });
        on("setOption", [](P& p, A with) {
            constexpr int32_t PlayerCategory = 4;
            const char* category = with.At<int32_t>(0) == PlayerCategory ? "player" : "other";
            p.calls.push_back(
                engine::Format("{0} option {1} {2}", category, with.At<std::string>(1), with.At<int64_t>(2)));
        });
        on("setDataSource", [](P& p, A with) { p.calls.push_back("open " + with.At<std::string>(0)); });
        on("prepareAsyncOrbix", [](P& p, A) {
            p.state = STATE_ASYNC_PREPARING;
            return int32_t{0};
        });
        for (const char* name : {"start", "pause", "stop", "release"})
            on(name, [name](P& p, A) { p.calls.push_back(name); });
        on("seekTo", [](P& p, A with) { p.calls.push_back("seek " + engine::ToText(with.At<int64_t>(0))); });
        on("isPlaying", [](P& p, A) { return p.state == STATE_STARTED; });
        on("isLooping", [](P&, A) { return false; });
        on("getDuration", [](P& p, A) { return p.duration; });
        on("getCurrentPosition", [](P& p, A) { return p.position; });
        on("getPlayerState", [](P& p, A) { return p.state; });
        on("getVideoWidth", [](P& p, A) { return p.width; });
        on("getVideoHeight", [](P& p, A) { return p.height; });
        on("getOesTexForOribx", [](P& p, A) { return p.texture; });
        on("createSurfaceForOrbix", [](P& p, A) {
            p.calls.push_back("surface");
            return int32_t{0};
        });
        on("setYawAndPitch", [](P& p, A with) {
            p.yaw = with.At<float>(0);
            p.pitch = with.At<float>(1);
            return int32_t{0};
        });
        for (const char* name :
             {"setVolume", "setLooping", "enableWanos", "setWanosConfig", "updateTexForOrbix"})
            on(name, [](P&, A) {});
        return engine::JavaObject("TLCloudMediaPlayer", methods);
    }
};

}  // namespace Vidmo
