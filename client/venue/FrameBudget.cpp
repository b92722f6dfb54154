#include "client/venue/FrameBudget.h"

#include <chrono>

#include "engine/scene/Application.h"

bool FrameBudget::IsUsedUp() {
    using Steady = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds BudgetPerFrame(2);
    static uint64_t s_frame = 0;
    static Steady::time_point s_end;

    // The budget of a frame begins with the first call in that frame.
    const uint64_t frame = engine::Application::Get().clock.FrameCount();
    const bool isFirstCall = frame != s_frame;
    if (isFirstCall) {
        s_frame = frame;
        s_end = Steady::now() + BudgetPerFrame;
    }
    return Steady::now() >= s_end;
}
