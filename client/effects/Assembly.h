#pragma once

/// Registers the render features and the components that control them, so that pipeline settings and scenes
/// can refer to them by name.
void RegisterEffectTypes();
