#pragma once

namespace engine {

/// Turns the system's input method on while a text field is selected, and makes it show its suggestions
/// beside the field. Turns it off at other times, because it would swallow the keys for walking. Call this
/// once per frame, before reading the window's events.
void UpdateInputMethod();

}  // namespace engine
