#pragma once

/// Time budget for setting up crowds: 2 ms per frame, shared by all crowds. Once it's used up, continue in
/// the next frame:
///
///     for (Seat& seat : seats) {
///         Fill(seat);
///         if (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
///     }
struct FrameBudget {
    static bool IsUsedUp();
};
