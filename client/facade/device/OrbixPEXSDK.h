#pragma once

#include <string>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR::Vask {

/// Starts the SDK that counts starts and crashes, where the device has it. Nothing is sent to it afterwards.
class OrbixPEXSDK : public engine::Component {
public:
    static constexpr const char* PEXUploaderAndroidClassName = "com.telvo.pexsdk.PexInfoUploader";

    bool SetDontDestroyOnLoad = true;
    /// The client's own there: ten hexadecimal digits. Empty takes the deployment's.
    std::string PexAppKey;

    static void LogException(const std::string& log);

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(OrbixPEXSDK, (engine::Component), (SetDontDestroyOnLoad, PexAppKey), (), ())
};

/// For the buttons of a test window: failures of which the log and the SDK should hear.
class ForceCrash : public engine::Component {
public:
    void ForceCashInOrbix();
    void DividZeroCrash() { DividZero(1, 0); }
    void NullReferenceCrash();
    void Crash() {}

    /// 0 for a division by zero.
    static void DividZero(int32_t a, int32_t b);

    BOOST_DESCRIBE_CLASS(ForceCrash, (engine::Component),
                         (ForceCashInOrbix, DividZeroCrash, NullReferenceCrash, Crash), (), ())
};

}  // namespace Telvo::VR::Vask
