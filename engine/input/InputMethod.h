#pragma once

namespace engine {

/// An input method takes letters before anybody else, also those that walk: it works only while a text is
/// edited, and shows its choices there. Once a frame, before the window's events are read.
void ServeInputMethod();

}  // namespace engine
