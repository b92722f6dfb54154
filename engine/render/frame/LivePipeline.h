#pragma once

#include "engine/render/Pipeline.h"

namespace engine {

/// The settings that this frame is drawn by; never none.
const PipelineSettings& LivePipeline();
/// At the start of a frame: settings that were set since the last one become the live ones.
void SwitchPipeline();

}  // namespace engine
