#include "client/facade/device/OrbixPEXSDK.h"

#include "client/backend/Deployment.h"
#include "engine/base/Log.h"
#include "engine/device/Java.h"
#include "engine/physics/Collider.h"

namespace Telvo::VR::Vask {

/// Starts the SDK that reports the client's starts and crashes, if the device has this SDK.
void OrbixPEXSDK::OnStarted() {
    if (SetDontDestroyOnLoad) Owner().SurviveSceneLoads();
    // Start the SDK only once, even if several scenes contain this component.
    static bool hasStarted = false;
    if (hasStarted || !engine::java::HasClass(PEXUploaderAndroidClassName)) return;
    engine::CatchAndLog("Statistics SDK", [&] {
        const auto context =
            engine::java::CurrentActivity().Call<engine::JavaObject>("getApplicationContext");
        const std::string key = PexAppKey.empty() ? Zuzi::QEL::Deployment::Read().statisticsKey : PexAppKey;
        engine::java::CallStatic(PEXUploaderAndroidClassName, "initFromOrbix", context, key);
        hasStarted = true;
    });
}

void OrbixPEXSDK::LogException(const std::string& log) {
    engine::LogInfo("###LogException is called");
    engine::LogError("{0}", log);
}

// The functions of ForceCrash are for the buttons of a test window. Despite their names, they only write to
// the log: none of them ends the client.

void ForceCrash::ForceCashInOrbix() { engine::LogInfo("### ForceCrash"); }

void ForceCrash::DividZero(int32_t a, int32_t b) {
    // Divide as int64_t: the lowest int32_t divided by -1 doesn't fit into an int32_t.
    engine::LogInfo("{0}", b == 0 ? 0 : int64_t{a} / b);
}

/// Tests that the log reports a missing component. Despite its name, never crashes: if the object has no
/// rigid body, logs an error.
void ForceCrash::NullReferenceCrash() {
    if (const auto body = GetComponent<engine::Rigidbody>())
        engine::LogInfo("{0} ({1})", Owner().Name(), body->Type().Name());
    else
        engine::LogError("{0} has no rigid body", Owner().Name());
}

}  // namespace Telvo::VR::Vask
