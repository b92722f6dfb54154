#pragma once

namespace outside {

// Each makes some of the device's Java classes known.

void ProvideActivity();
void ProvideAccount();
void ProvideCloudPlayer();
void ProvideWakeup();
void ProvideHost();
void ProvideCloudPhone();
void ProvideStatistics();

}  // namespace outside
