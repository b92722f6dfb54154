#pragma once

namespace outside {

// Each of these functions registers stand-ins for some of the device's Java classes.

void ProvideActivity();
void ProvideAccount();
void ProvideCloudPlayer();
void ProvideWakeup();
void ProvideHost();
void ProvideCloudPhone();
void ProvideStatistics();

}  // namespace outside
