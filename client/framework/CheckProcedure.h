#pragma once

#include "engine/scene/Task.h"

namespace Telvo::APPFramework::Utility {

/// A step that reports its progress to those who wait for it. Made with std::make_shared, awaited in a task.
class BaseYieldInstruction : public engine::WaitStep {
public:
    bool m_isDone = false;
    /// From 0 to 1.
    float process = 0;

    virtual void Update() = 0;
    virtual bool IsDone() = 0;
};

/// A step that is waited for until it sets `m_isDone`.
class CheckProcedure : public BaseYieldInstruction {
public:
    bool KeepWaiting() override { return !m_isDone; }
    void Update() override {}
    bool IsDone() override { return m_isDone; }
};

}  // namespace Telvo::APPFramework::Utility
