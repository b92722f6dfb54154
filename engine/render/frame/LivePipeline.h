#pragma once

#include "engine/render/Pipeline.h"

namespace engine {

/// Returns the pipeline settings of the current frame, which are the built-in ones if no others were set.
const PipelineSettings& LivePipeline();
/// Applies the settings that were last passed to PipelineSettings::SetCurrent(). Call this at the start of a
/// frame.
void ApplyPipelineSettings();

}  // namespace engine
