#pragma once

namespace engine {

class Application;
class Input;

/// Passes the window's events since the last frame to `input`: keys, mouse, touches and game pads. A game pad
/// acts as the two hand controllers of a headset. Closing the window quits the application.
void ReadWindowEvents(Application& application, Input& input);
/// Passes SDL's queued events to `input`. Unlike ReadWindowEvents(), this works without a window. Events that
/// `input` can't report in the same frame stay in the queue until the next call.
void ReadQueuedEvents(Application& application, Input& input);

}  // namespace engine
