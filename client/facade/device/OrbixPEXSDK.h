#pragma once

#include <string>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR::Vask {

/// Starts the SDK that reports the client's starts and crashes, if the device has this SDK. The client sends
/// no other data to it.
class OrbixPEXSDK : public engine::Component {
public:
    static constexpr const char* PEXUploaderAndroidClassName = "com.telvo.pexsdk.PexInfoUploader";

    bool SetDontDestroyOnLoad = true;
    /// Key that identifies the client to the crash-reporting SDK: ten hexadecimal digits. If it's empty,
    /// Deployment::statisticsKey is used.
    std::string PexAppKey;

    static void LogException(const std::string& log);

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(OrbixPEXSDK, (engine::Component), (SetDontDestroyOnLoad, PexAppKey), (), ())
};

/// Simulates failures, to test that the log and the crash-reporting SDK report them. The functions are for
/// the buttons of a test window.
class ForceCrash : public engine::Component {
public:
    void ForceCashInOrbix();
    void DividZeroCrash() { DividZero(1, 0); }
    void NullReferenceCrash();
    void Crash() {}

    /// Logs the result of `a / b`, or 0 if `b` is 0.
    static void DividZero(int32_t a, int32_t b);

    BOOST_DESCRIBE_CLASS(ForceCrash, (engine::Component),
                         (ForceCashInOrbix, DividZeroCrash, NullReferenceCrash, Crash), (), ())
};

}  // namespace Telvo::VR::Vask
