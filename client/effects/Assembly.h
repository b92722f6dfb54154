#pragma once

/// Makes the effects known to pipeline settings, and to scenes what turns them on.
void RegisterEffectTypes();
