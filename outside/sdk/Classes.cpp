#include "outside/sdk/Classes.h"

extern "C" void ProvideJavaClasses() {
    outside::ProvideActivity();
    outside::ProvideAccount();
    outside::ProvideCloudPlayer();
    outside::ProvideWakeup();
    outside::ProvideHost();
    outside::ProvideCloudPhone();
    outside::ProvideStatistics();
}
