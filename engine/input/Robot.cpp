#include "engine/input/Robot.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <iterator>

#include "engine/base/Describe.h"
#include "engine/base/Errors.h"
#include "engine/input/RobotEyes.h"
#include "engine/input/SimulatedHeadset.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

namespace {

/// Seconds after which a step fails if its object still can't be used.
constexpr double StepTimeout = 30;
/// Number of frames in which a "drag" step moves the pointer.
constexpr int DragFrames = 10;
/// Seconds between two searches for the objects of the script's "always" steps. If an object wasn't visible,
/// the robot also waits this long before it checks the object again.
constexpr double LookPause = 0.25;

struct Verb {
    std::string_view name;
    /// How many numbers must follow the object's name: either `fewestNumbers` or `mostNumbers`.
    size_t fewestNumbers = 0, mostNumbers = fewestNumbers;
};
constexpr Verb Verbs[] = {{"wait"},      {"press"},   {"always"},  {"hold", 1, 3}, {"key", 1},
                          {"type"},      {"drag", 2}, {"turn", 2}, {"move", 3},    {"aim"},
                          {"button", 1}, {"hands"},   {"list"},    {"picture"}};
/// Line number of the presses for "always" steps, which aren't in the script themselves.
constexpr int NotInScript = 0;
/// Frames of a step that presses an object, counted from the one in which the step has found the object.
constexpr int PressFrame = 2, ReleaseFrame = 3, TypeFrame = 4, DoneFrame = 5;
/// The verbs of the script steps that need a headset.
constexpr std::string_view HeadsetVerbs[] = {"turn", "move", "aim", "button", "hands"};

std::string PathOf(const SceneObject& object) {
    return object.Parent() ? PathOf(*object.Parent()) + "/" + object.Name() : object.Name();
}

/// Returns whether the object is on a canvas, active and not transparent. Something else may still cover it.
bool CanBeSeen(const SceneObject& object) {
    const RectangleTransform* rectangle = RectangleTransform::Of(object);
    if (!rectangle || !object.ActiveInHierarchy() || !rectangle->FindCanvas()) return false;

    for (const SceneObject* above = &object; above; above = above->Parent()) {
        const auto group = above->GetComponent<CanvasGroup>();
        const bool isTransparent = group && group->Enabled() && group->Alpha() <= 0;
        if (isTransparent) return false;
    }
    return true;
}

/// Returns the position of the centre of an object on a canvas, in pixels of the screen.
Vector2 ScreenCentre(const SceneObject& object) {
    const RectangleTransform& rectangle = *RectangleTransform::Of(object);
    const Vector2 centre = rectangle.Rect().Centre();
    return WorldToScreen(rectangle.FindCanvas()->EventCamera(),
                         rectangle.WorldMatrix().TransformPoint({centre.x, centre.y, 0}));
}

/// Returns the position of an object's centre on the screen; `std::nullopt` if the object is hidden. An
/// object in the world needs a collider and must be in the main camera's view.
std::optional<Vector2> FindOnScreen(const SceneObject& object) {
    if (CanBeSeen(object)) return ScreenCentre(object);

    const auto collider = object.GetComponentBelow<Collider>();
    const Camera* camera = Camera::Main();
    if (!collider || !camera) return std::nullopt;

    const Vector3 position = camera->WorldToScreenPoint(collider->WorldBounds().centre);
    const Vector2 pixel{position.x, position.y};
    const bool isInView = position.z > 0 && eyes::VisibleArea().Contains(pixel);
    return isInView ? std::optional(pixel) : std::nullopt;
}

/// Calls `visit` for each object that FindOnScreen() finds, if it has this name or path of names. Passes the
/// object and its position on the screen.
template <typename Visit>
void EachNamed(const std::string& name, Visit&& visit) {
    const std::string lastName = name.substr(name.rfind('/') + 1);
    Scenes::Get().Walk(/*withInactive=*/false, [&](SceneObject& object) {
        // Comparing the last name is fast, and rules out most objects.
        if (object.Name() != lastName) return;
        const std::string path = "/" + PathOf(object);
        if (!path.ends_with("/" + name)) return;

        const std::optional<Vector2> position = FindOnScreen(object);
        if (position) visit(object, *position);
    });
}

/// Returns whether one of the two objects contains the other.
bool OnSameBranch(const SceneObject& a, const SceneObject& b) { return a.IsWithin(b) || b.IsWithin(a); }

/// Returns what a pointer at `position` hits: `object` itself, the object that covers it, or null. A hit on a
/// part of `object`, such as a button's label, or on one of its parents counts as `object`. Canvases are hit
/// before objects in the world. Invisible graphics cover nothing.
const SceneObject* PointerTarget(const SceneObject& object, Vector2 position) {
    std::vector<RaycastResult> hits;
    PointerData pointer;
    pointer.position = position;
    if (const EventSystem* system = EventSystem::Current()) system->RaycastAll(pointer, hits);
    for (const RaycastResult& hit : hits) {
        if (OnSameBranch(*hit.object, object)) return &object;
        const auto graphic = hit.object->GetComponent<Graphic>();
        const bool isVisible = !graphic || graphic->Colour().a > 0;
        if (isVisible) return hit.object.Get();
    }

    const Camera* camera = Camera::Main();
    if (!camera) return nullptr;
    RayHit hit;
    const bool hasHit = physics::Raycast(camera->ScreenPointToRay(position), hit, camera->farPlane);
    if (!hasHit) return nullptr;
    return OnSameBranch(hit.Object(), object) ? &object : &hit.Object();
}

struct ReachableObject {
    const SceneObject* object;
    /// The object's position on the screen.
    Vector2 position;
};

/// Returns the object with this name that a pointer can reach. If there are several, that's the last one,
/// because it's drawn on top.
std::optional<ReachableObject> FindReachable(const std::string& name) {
    std::optional<ReachableObject> found;
    EachNamed(name, [&](const SceneObject& object, Vector2 position) {
        if (!eyes::VisibleArea().Contains(position)) return;
        const bool isReachable = PointerTarget(object, position) == &object;
        if (isReachable) found = {&object, position};
    });
    return found;
}

/// Returns why no object with this name can be seen or pressed.
std::string WhyUnreachable(const std::string& name) {
    // If there are several objects, the answer is about the last one, because it's drawn on top.
    const SceneObject* found = nullptr;
    Vector2 foundAt;
    EachNamed(name, [&](const SceneObject& object, Vector2 position) {
        found = &object;
        foundAt = position;
    });
    if (!found) return "no object with this name is visible";
    if (!eyes::VisibleArea().Contains(foundAt)) return "it is outside the visible part of the screen";

    // A pointer may reach the object even though the user can't see it.
    const SceneObject* cover = PointerTarget(*found, foundAt);
    if (cover == found) cover = eyes::WhatHides(*found);
    return cover ? PathOf(*cover) + " covers it" : "no camera renders it";
}

/// Returns the key for a letter, a digit or a name of KeyCode.
std::optional<KeyCode> KeyNamed(const std::string& name) {
    const std::string lower = ToLower(name);
    // The code of such a key is its character.
    const bool isLetterOrDigit = lower.size() == 1 && std::isalnum(static_cast<unsigned char>(lower[0]));
    return isLetterOrDigit ? KeyCode(lower[0]) : EnumByName<KeyCode>(name);
}

/// Removes the first word from `line` and returns it.
std::string TakeWord(std::string_view& line) {
    const size_t end = line.find(' ');
    const std::string word(line.substr(0, end));
    const bool isLastWord = end == std::string_view::npos;
    line = isLastWord ? std::string_view() : Trim(line.substr(end + 1));
    return word;
}

/// Returns the object's line for Robot::ListControls(), or an empty string if it's no visible control or
/// text.
std::string DescribeControl(const SceneObject& object) {
    const auto control = object.GetComponent<Selectable>();
    const auto text = object.GetComponent<TextGraphic>();
    if ((!control && !text) || !CanBeSeen(object)) return "";

    std::string line = PathOf(object) + " " + (control ? control->Type().Name() : text->Type().Name());
    if (control && !control->IsInteractable()) line += " (disabled)";
    if (text) line += " " + ReplaceAll(text->Text(), "\n", " ");
    return line + "\n";
}

std::string_view DescribeMissingNumbers(size_t expected) {
    if (expected == 1) return "a number is missing";
    if (expected == 2) return "two numbers have to follow the name";
    return "three numbers have to follow the name";
}

}  // namespace

Robot::Robot(std::string_view script, std::string_view usualSteps) {
    const size_t firstLineEnd = std::min(script.find('\n'), script.size());
    // A script whose first line is "alone" runs without the usual steps.
    const bool isAlone = Trim(script.substr(0, firstLineEnd)) == "alone";
    if (isAlone) {
        ParseScript(script.substr(firstLineEnd));
    } else {
        ParseScript(usualSteps);
        ParseScript(script);
    }
}

/// Appends the steps of a script. Throws an InvalidArgumentError if a line isn't a valid step.
void Robot::ParseScript(std::string_view script) {
    int lineNumber = 0;
    for (const std::string& text : Split(script, "\n")) {
        ++lineNumber;
        const std::string_view line = Trim(text);
        if (line.empty() || line.front() == '#') continue;

        ScriptStep step = ParseStep(line, lineNumber);
        // "always" steps before all others apply from the beginning, later ones when the robot reaches them.
        const bool appliesAtOnce = step.verb == "always" && m_steps.empty();
        if (appliesAtOnce)
            m_alwaysNames.push_back(step.name);
        else
            m_steps.push_back(std::move(step));
    }
}

/// Converts a line of the script to a step. Throws an InvalidArgumentError if it isn't valid.
Robot::ScriptStep Robot::ParseStep(std::string_view line, int lineNumber) {
    const auto refuse = [&](std::string_view reason) {
        throw InvalidArgumentError(Format("robot: line {0}: {1}: {2}", lineNumber, line, reason));
    };

    std::string_view rest = line;
    const std::string verbName = TakeWord(rest);
    const std::string objectName = TakeWord(rest);
    ScriptStep step{lineNumber, verbName, objectName, std::string(rest), {}};

    const auto verb = std::find_if(std::begin(Verbs), std::end(Verbs),
                                   [&](const Verb& known) { return known.name == step.verb; });
    if (verb == std::end(Verbs)) refuse("there is no such step");
    if (step.name.empty() && step.verb != "list") refuse("the name is missing");

    while (step.numbers.size() < verb->mostNumbers && !rest.empty()) {
        const std::optional<float> number = ParseFloat(TakeWord(rest));
        if (!number) break;
        step.numbers.push_back(*number);
    }
    // "hold" has either one number or three, but not two.
    const bool hasAllNumbers =
        step.numbers.size() == verb->fewestNumbers || step.numbers.size() == verb->mostNumbers;
    if (!hasAllNumbers) refuse(DescribeMissingNumbers(verb->fewestNumbers));

    if (step.verb == "key" && !KeyNamed(step.name)) refuse("there is no such key");
    return step;
}

void Robot::Update() {
    auto* input = dynamic_cast<ScriptedInput*>(&InputSource::Current());
    if (!input) return;
    const double now = Application::Get().clock.UnscaledTime();

    // A press for an "always" step comes first, but doesn't interrupt a step that has found its object:
    // `m_stepFrame` is above 0 then.
    const bool canInterrupt = m_stepFrame == 0 && !m_alwaysPress;
    if (canInterrupt) CheckAlwaysSteps(now);
    if (m_alwaysPress) {
        const bool isPressDone = RunStep(*m_alwaysPress, *input);
        if (!isPressDone) return;
        m_alwaysPress.reset();
        m_stepFrame = 0;
    }

    if (Done()) return;
    const bool isNewStep = m_stepBegin < 0;
    if (isNewStep) m_stepBegin = now;
    const bool isStepDone = RunStep(m_steps.front(), *input);
    if (isStepDone) {
        m_steps.pop_front();
        m_stepBegin = -1;
        m_stepFrame = 0;
    } else {
        // In frame 0, the step is still searching for its object.
        const bool hasTimedOut = m_stepFrame == 0 && now - m_stepBegin > StepTimeout;
        if (hasTimedOut) Fail("isn't possible: " + WhyUnreachable(m_steps.front().name));
    }
}

/// Looks for the objects of the "always" steps, which the robot presses whenever that's possible. If it finds
/// one, sets `m_alwaysPress` and `m_pressPosition`, so that this press comes before the current step.
void Robot::CheckAlwaysSteps(double now) {
    if (m_alwaysNames.empty() || now - m_lastAlwaysCheck < LookPause) return;
    m_lastAlwaysCheck = now;
    for (const std::string& name : m_alwaysNames) {
        if (!CanPress(name, now, m_pressPosition)) continue;
        m_alwaysPress = {.line = NotInScript, .verb = "press", .name = name, .rest = "", .numbers = {}};
        return;
    }
}

/// Returns whether an object with this name is visible.
bool Robot::Sees(const std::string& name, double now) {
    // Checking is slow. If the object was hidden a moment ago, don't check it again yet.
    double& hiddenUntil = m_hiddenUntil[name];
    if (now < hiddenUntil) return false;

    bool isSeen = false;
    EachNamed(name, [&](const SceneObject& object, Vector2 position) {
        // Overlay canvases are drawn over everything else. IsVisible() doesn't notice if they cover an object
        // that isn't on one itself, so ask what a pointer hits there.
        const SceneObject* cover = eyes::IsOnOverlay(object) ? nullptr : PointerTarget(object, position);
        const bool isBelowOverlay = cover && eyes::IsOnOverlay(*cover);
        if (isBelowOverlay) return;

        // An object in the world needs no further check. For one on a canvas, IsVisible() draws the canvas
        // with and without it, and compares the two pictures.
        isSeen = isSeen || !Canvas::FindAbove(&object) || eyes::IsVisible(object);
        hiddenUntil = isSeen ? 0 : now + LookPause;
    });
    return isSeen;
}

/// Returns whether an object with this name is visible and a pointer can reach it. If a pointer can, sets
/// `position` to the object's position on the screen.
bool Robot::CanPress(const std::string& name, double now, Vector2& position) {
    // Checking is slow. If the object was hidden a moment ago, don't check it again yet.
    double& hiddenUntil = m_hiddenUntil[name];
    if (now < hiddenUntil) return false;

    const std::optional<ReachableObject> reachable = FindReachable(name);
    if (!reachable) return false;
    position = reachable->position;

    // On a canvas, the user must see the object, unless it has no graphics and only receives touches.
    const SceneObject& object = *reachable->object;
    const bool canPress =
        !Canvas::FindAbove(&object) || eyes::HasNoGraphics(object) || eyes::IsVisible(object);
    hiddenUntil = canPress ? 0 : now + LookPause;
    return canPress;
}

void Robot::End() {
    if (!Done()) Fail("wasn't finished before the client ended");
}

/// Ends the script because of its current step. That step is deleted, so the caller must not use it
/// afterwards.
void Robot::Fail(std::string_view reason) {
    const ScriptStep& step = m_steps.front();
    m_failure = Format("robot: line {0}: {1} {2} {3}", step.line, step.verb, step.name, reason);
    m_steps.clear();
}

/// Runs a step for one frame. Returns whether the step is done.
bool Robot::RunStep(const ScriptStep& step, ScriptedInput& input) {
    if (step.verb == "list") {
        std::fputs(ListControls().c_str(), stdout);
        return true;
    }
    if (step.verb == "picture") return SavePicture(step);
    if (step.verb == "wait") return Sees(step.name, Application::Get().clock.UnscaledTime());
    if (step.verb == "always") {
        m_alwaysNames.push_back(step.name);
        return true;
    }
    if (step.verb == "key") {
        return HoldButton(step, [&](bool down) { input.SetKey(*KeyNamed(step.name), down); });
    }

    const bool needsHeadset = std::ranges::count(HeadsetVerbs, step.verb) > 0;
    return needsHeadset ? RunHeadsetStep(step) : RunPointerStep(step, input);
}

/// Saves a picture of the screen. If that fails, ends the script and returns false.
bool Robot::SavePicture(const ScriptStep& step) {
    const std::string& filePath = step.name;
    try {
        render::SaveScreenshot(filePath);
    } catch (const std::exception& error) {
        Fail(Format("isn't possible: {0}", error.what()));
        return false;
    }
    return true;
}

/// Presses a key or button in the first frame of the step. Returns true when its time is over and the key or
/// button is released.
bool Robot::HoldButton(const ScriptStep& step, const std::function<void(bool down)>& setDown) {
    const double now = Application::Get().clock.UnscaledTime();
    const bool isPressed = m_stepFrame > 0;
    if (!isPressed) {
        m_pressTime = now;
        setDown(true);
    }
    ++m_stepFrame;

    const float seconds = step.numbers[0];
    const bool keepsHolding = now - m_pressTime < seconds;
    if (keepsHolding) return false;
    setDown(false);
    return true;
}

// --- Steps that need a headset

/// Runs "turn", "move", "aim", "button" or "hands" for one frame. Returns whether the step is done. A step
/// that isn't possible is never done, so that it times out.
bool Robot::RunHeadsetStep(const ScriptStep& step) {
    SimulatedHeadset* headset = SimulatedHeadset::Current();
    if (!headset) return false;

    if (step.verb == "hands") {
        headset->EnableControllers(step.name != "away");
        return true;
    }
    if (step.verb == "button") {
        return HoldButton(step, [&](bool down) { Input::Get().SetNamedButton(step.name, down); });
    }

    // The other steps name the head or a hand. "aim" then names the object to point at, in `rest`.
    const auto node = EnumByName<TrackedNode>(step.name);
    if (!node) return false;

    if (step.verb == "aim") {
        SceneObject* target = Scenes::Get().Find(step.rest);
        if (!target) return false;
        const auto collider = target->GetComponentBelow<Collider>();
        headset->Aim(*node, collider ? collider->WorldBounds().centre : target->Transform().Position());
        return true;
    }

    // Turn or move only once, in the step's first frame.
    if (m_stepFrame == 0) {
        const std::vector<float>& numbers = step.numbers;
        if (step.verb == "turn")
            headset->TurnHead({numbers[0], numbers[1]});
        else
            headset->Move(*node, {numbers[0], numbers[1], numbers[2]});
    }
    ++m_stepFrame;
    // The camera follows the head some frames later. Wait for it, because the next step looks for objects in
    // the camera's view.
    constexpr int FramesToFollow = 4;
    return m_stepFrame > FramesToFollow;
}

// --- Steps that press an object

/// Runs a "press", "hold", "type" or "drag" step over several frames, as a user would: the pointer moves to
/// the object in frame 1, then presses and releases it. After that, a "type" step types its text.
bool Robot::RunPointerStep(const ScriptStep& step, ScriptedInput& input) {
    const double now = Application::Get().clock.UnscaledTime();
    const bool isForAlwaysStep = step.line == NotInScript;
    if (m_stepFrame == 0) {
        // For an "always" step, CheckAlwaysSteps() has already found the object.
        if (!isForAlwaysStep && !CanPress(step.name, now, m_pressPosition)) return false;
        input.MoveMouse(m_pressPosition);
    }
    ++m_stepFrame;
    if (step.verb == "drag") return Drag(step, input);

    if (m_stepFrame == PressFrame) {
        // If the object has moved or is covered now, start again: its window may still be opening. A press
        // for an "always" step ends instead, because CheckAlwaysSteps() keeps looking for its object.
        const std::optional<ReachableObject> reachable = FindReachable(step.name);
        const bool hasMoved = !reachable || (reachable->position - m_pressPosition).Length() > 1;
        if (hasMoved) {
            m_stepFrame = 0;
            return isForAlwaysStep;
        }
        m_pressTime = now;
        input.PressButton();
    }

    if (m_stepFrame == ReleaseFrame) {
        // The last number of a "hold" step is its duration. With three numbers, the first two are the way to
        // drag the object.
        const bool keepsHolding = step.verb == "hold" && now - m_pressTime < step.numbers.back();
        if (keepsHolding) {
            if (step.numbers.size() == 3)
                input.MoveMouse(m_pressPosition + Vector2{step.numbers[0], step.numbers[1]});
            m_stepFrame = ReleaseFrame - 1;  // come here again in the next frame
        } else {
            input.ReleaseButton();
        }
    }

    if (m_stepFrame == TypeFrame && step.verb == "type") {
        const bool canType = TypeText(step, input);
        if (!canType) return false;
        // Don't use `step` from here on: TypeText() may have moved it by adding steps.
    }

    // Some input modules, such as the one for lasers, report a click only ClickDelay() seconds after the
    // press. Wait twice as long, so that the click has been handled before the next step begins.
    const EventSystem* system = EventSystem::Current();
    const double clickDelay = system && system->ActiveModule() ? system->ActiveModule()->ClickDelay() : 0;
    const bool waitsForClick = clickDelay > 0 && now - m_pressTime < 2 * clickDelay;
    if (waitsForClick) m_stepFrame = std::min(m_stepFrame, DoneFrame - 1);
    return m_stepFrame == DoneFrame;
}

/// Drags the object under the pointer over several frames. Returns whether the step is done.
bool Robot::Drag(const ScriptStep& step, ScriptedInput& input) {
    const Vector2 way{step.numbers[0], step.numbers[1]};
    // In a headset, the press takes effect some frames later. Keep the pointer still until then, so that the
    // drag begins at the right place.
    constexpr int HeadsetPressFrame = 6;
    const int lastStillFrame = SimulatedHeadset::Current() ? HeadsetPressFrame : PressFrame;
    const int releaseFrame = lastStillFrame + DragFrames + 1;

    if (m_stepFrame == PressFrame) input.PressButton();
    if (m_stepFrame > lastStillFrame) {
        const float share = Clamp01(static_cast<float>(m_stepFrame - lastStillFrame) / DragFrames);
        input.MoveMouse(m_pressPosition + way * share);
    }
    if (m_stepFrame == releaseFrame) input.ReleaseButton();
    return m_stepFrame == releaseFrame + 1;
}

/// Types the text of a "type" step into the selected text field. If that's impossible, ends the script and
/// returns false.
bool Robot::TypeText(const ScriptStep& step, ScriptedInput& input) {
    if (TypeOnScreenKeyboard(step)) return true;

    const bool hasScreenKeyboard = FindReachable("Space").has_value();
    if (hasScreenKeyboard) {
        Fail("needs keys that the keyboard doesn't show");
        return false;
    }
    input.TypeKey(KeyCode::End);  // moves the cursor behind the field's text
    input.Type(step.rest);
    return true;
}

/// If an on-screen keyboard is visible, adds a "press" step for each letter of the text and returns true.
bool Robot::TypeOnScreenKeyboard(const ScriptStep& step) {
    // On the on-screen keyboard, each key's object is named after its letter.
    const auto keyOf = [](char32_t letter) {
        return letter == U' ' ? "Space" : ToUtf8(std::u32string(1, letter));
    };
    // If the first letter's key isn't visible, no on-screen keyboard is open that could type the text.
    const std::u32string letters = ToCodePoints(step.rest);
    if (letters.empty() || !FindReachable(keyOf(letters.front()))) return false;

    std::deque<ScriptStep> presses;
    for (const char32_t letter : letters) {
        presses.push_back(
            {.line = step.line, .verb = "press", .name = keyOf(letter), .rest = "", .numbers = {}});
    }
    // Run them after the current step, which is still the first one.
    m_steps.insert(m_steps.begin() + 1, presses.begin(), presses.end());
    return true;
}

std::string Robot::ListControls() {
    std::string lines;
    const auto addLine = [&](const SceneObject& object) { lines += DescribeControl(object); };
    for (Canvas* canvas : Canvas::Roots()) canvas->Owner().Walk(/*withInactive=*/false, addLine);
    return lines;
}

}  // namespace engine::ui
