#pragma once

namespace outside {

// Each makes some of the device's Java classes known.

void ProvideActivity();
void ProvideAccount();
void ProvideCloudPlayer();
void ProvideWakeup();

}  // namespace outside
