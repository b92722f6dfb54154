#include "client/player/rig/TouchEventModule.h"

#include <algorithm>

#include "engine/scene/Application.h"

namespace Telvo::VR {

using engine::ui::InputSource;
using engine::ui::TouchPhase;

std::optional<TouchEventModule::Touch> TouchEventModule::CurrentTouch() {
    if (!orbixEditorMode) {
        const auto& touches = InputSource::Current().Touches();
        const auto found = std::find_if(touches.begin(), touches.end(),
                                        [&](const Touch& touch) { return touch.finger == curFingerId; });
        currentTouch = found == touches.end() ? std::nullopt : std::optional(*found);
        return currentTouch;
    }
    if (curFingerId != 0) return std::nullopt;
    const uint64_t frame = engine::Application::Get().clock.FrameCount();
    if (std::exchange(lastUpdateFrame, frame) != frame) SimulateTouch();
    return currentTouch;
}

void TouchEventModule::SimulateTouch() {
    const InputSource& input = InputSource::Current();
    const bool held = input.ButtonHeld(0);
    currentTouch.reset();
    if (simulatorTouch) {
        const TouchPhase before = simulatorTouch->phase;
        simulatorTouch->phase = held                          ? TouchPhase::Moved
                                : before == TouchPhase::Moved ? TouchPhase::Ended
                                                              : TouchPhase::Cancelled;
        simulatorTouch->position = input.MousePosition();
        if (simulatorTouch->phase == TouchPhase::Moved || simulatorTouch->phase == TouchPhase::Ended)
            currentTouch = simulatorTouch;
        if (!held) simulatorTouch.reset();
    }
    if (!currentTouch && (held || input.ButtonWentDown(0)))
        currentTouch = simulatorTouch = Touch{0, TouchPhase::Began, input.MousePosition()};
}

std::optional<TouchEventModule::Touch> TouchEventModule::ReadTouch(bool orbixEditor) {
    orbixEditorMode = orbixEditor;
    return CurrentTouch();
}

bool TouchEventModule::TriggerPressDown(bool orbixEditor) {
    const auto touch = ReadTouch(orbixEditor);
    return touch && touch->phase == TouchPhase::Began;
}
bool TouchEventModule::TriggerPressing(bool orbixEditor) {
    const auto touch = ReadTouch(orbixEditor);
    return touch && touch->phase != TouchPhase::Ended && touch->phase != TouchPhase::Cancelled;
}
bool TouchEventModule::TriggerPressUp(bool orbixEditor) {
    const auto touch = ReadTouch(orbixEditor);
    return touch && touch->phase == TouchPhase::Ended;
}

}  // namespace Telvo::VR
