#pragma once

/// Time budget for setting up crowds: 2 ms per frame, shared by all crowds. Once it's used up, continue in
/// the next frame:
///
///     for (Seat& seat : seats) {
///         Fill(seat);
///         if (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
///     }
struct FrameBudget {
    /// Returns whether the crowds have used up the time that they share in this frame. The caller should then
    /// continue in the next frame.
    static bool IsUsedUp();
};
