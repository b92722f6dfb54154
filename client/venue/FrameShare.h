#pragma once

/// How much of a frame all crowds together may take to get ready. What is left over waits for the next one:
///
///     for (Seat& seat : seats) {
///         Fill(seat);
///         if (FrameShare::UsedUp()) co_await engine::NextFrame();
///     }
struct FrameShare {
    static bool UsedUp();
};
