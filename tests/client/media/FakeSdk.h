#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "client/media/vidmo/IVidmoNativeAndroid.h"
#include "engine/base/Text.h"

namespace Vidmo {

/// One cloud player that does nothing by itself: a test changes its state and reports in its name. What was
/// asked of it, but for questions and the settings of each frame, stands in `calls`.
struct FakeCloudPlayer {
    int32_t state = STATE_IDLE, texture = 0, width = 0, height = 0;
    int64_t duration = 60000, position = 0;
    float yaw = -1, pitch = -1;
    std::vector<std::string> calls;
    engine::JavaObject onInfo, onError, onSei;

    std::vector<std::string> Take() { return std::exchange(calls, {}); }
    void Report(int32_t info) { onInfo.Call("onInfo", engine::JavaObject(), info, 0); }
    void Reach(int32_t newState) {
        state = newState;
        Report(MSG_PLAYBACK_STATE_CHANGED);
    }
};

/// The SDK's class for one test. Its players take a while for everything: a test says when it happened.
class FakeSdk {
public:
    using Players = std::vector<std::shared_ptr<FakeCloudPlayer>>;

    FakeSdk() {
        // Whatever the device has comes first, and is overruled.
        engine::java::Knows("");
        engine::java::Provide("com.telvo.ostrel.Player",
                              {{"currentActivity", [](const engine::JavaArguments&) {
                                    return engine::JavaValue(engine::JavaObject("Activity", {}));
                                }}});
        engine::java::Provide("com.telvo.cloud.media.player.TLCloudMediaPlayer",
                              {{"new", [players = players](const engine::JavaArguments&) {
                                    players->push_back(std::make_shared<FakeCloudPlayer>());
                                    return engine::JavaValue(Make(players->back()));
                                }}});
    }
    FakeCloudPlayer& Last() { return *players->back(); }

    const std::shared_ptr<Players> players = std::make_shared<Players>();

private:
    static engine::JavaObject Make(const std::shared_ptr<FakeCloudPlayer>& p) {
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
        using P = FakeCloudPlayer;
        using A = const JavaArguments&;
        on("setOnInfoListener", [](P& p, A with) { p.onInfo = with.At<engine::JavaObject>(0); });
        on("setOnErrorListener", [](P& p, A with) { p.onError = with.At<engine::JavaObject>(0); });
        on("setOnSEIListener", [](P& p, A with) { p.onSei = with.At<engine::JavaObject>(0); });
        on("setOption", [](P& p, A with) {
            p.calls.push_back(engine::Format("option {0} {1} {2}", with.At<int32_t>(0),
                                             with.At<std::string>(1), with.At<int64_t>(2)));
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
