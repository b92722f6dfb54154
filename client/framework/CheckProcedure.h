#pragma once

#include "engine/scene/Task.h"

namespace Telvo::APPFramework::Utility {

/// Base class for steps that tasks can await and that report their progress. Create them with
/// std::make_shared.
class BaseYieldInstruction : public engine::WaitStep {
public:
    bool m_isDone = false;
    /// Progress from 0 to 1.
    float process = 0;

    virtual void Update() = 0;
    virtual bool IsDone() = 0;
};

/// A step that runs until `m_isDone` is set to true.
class CheckProcedure : public BaseYieldInstruction {
public:
    bool KeepWaiting() override { return !m_isDone; }
    void Update() override {}
    bool IsDone() override { return m_isDone; }
};

}  // namespace Telvo::APPFramework::Utility
