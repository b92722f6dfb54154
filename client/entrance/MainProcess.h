#pragma once

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// From the first frame to a signed-in account: the SDK stage, then a sign-in without account. Tries again
/// when anything fails. Its end finishes the host logic's step (MetaLogic::StepFinished).
engine::Task<> MainProcess();

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
