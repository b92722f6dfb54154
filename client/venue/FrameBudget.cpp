#include "client/venue/FrameBudget.h"

#include <chrono>

#include "engine/scene/Application.h"

bool FrameBudget::IsUsedUp() {
    using Steady = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds Share(2);
    static uint64_t s_frame = 0;
    static Steady::time_point s_end;
    if (const uint64_t frame = engine::Application::Get().clock.FrameCount(); frame != s_frame) {
        s_frame = frame;
        s_end = Steady::now() + Share;
    }
    return Steady::now() >= s_end;
}
