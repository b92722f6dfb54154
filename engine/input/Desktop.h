#pragma once

namespace engine {

class Application;
class Input;

/// Tells the device what happened at the window since the last frame: keys, mouse, fingers and game pads. A
/// game pad stands for the two hand controllers of a headset. Closing the window quits the application.
void ReadDesktop(Application& application, Input& input);
/// The part of it that needs no window: takes from the system's queue what one frame can tell.
void ReadEvents(Application& application, Input& input);

}  // namespace engine
