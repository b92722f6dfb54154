#pragma once

#include <deque>
#include <functional>

#include "client/framework/Singleton.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::UI {

/// Lets tips come out one after the other: the first at once, the next with each half second.
class TipsQueManager : public VR::Singleton<TipsQueManager> {
public:
    using Action = std::function<void()>;

    ~TipsQueManager() { m_pump.Stop(); }

    void Enqueue(Action action);
    /// Shows the next one.
    void Dequeue();
    void ClearQueue();
    const std::deque<Action>& m_Queue() const { return _queue; }

private:
    std::deque<Action> _queue;
    bool isPoping = false;
    /// Runs while tips are due.
    engine::TweenHandle m_pump;
};

}  // namespace Telvo::Zuzi::QEL::UI
