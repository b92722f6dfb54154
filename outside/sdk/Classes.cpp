#include "outside/sdk/Classes.h"

/// Registers all stand-ins for the Java classes of device SDKs. The engine calls this function when the
/// client uses a Java class for the first time.
extern "C" void ProvideJavaClasses() {
    outside::ProvideActivity();
    outside::ProvideAccount();
    outside::ProvideCloudPlayer();
    outside::ProvideWakeup();
    outside::ProvideHost();
    outside::ProvideCloudPhone();
    outside::ProvideStatistics();
}
