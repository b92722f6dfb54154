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
constexpr int DragFrames = 10;
/// Seconds between two searches for the objects of the script's "always" steps. If an object wasn't visible,
/// Sees() also waits this long before it checks the object again.
constexpr double LookPause = 0.25;

struct Verb {
    std::string_view name;
    /// How many numbers must follow the object's name: either `numbers` or `most`.
    size_t numbers = 0, most = numbers;
};
constexpr Verb Verbs[] = {{"wait"},      {"press"},   {"always"},  {"hold", 1, 3}, {"key", 1},
                          {"type"},      {"drag", 2}, {"turn", 2}, {"move", 3},    {"aim"},
                          {"button", 1}, {"hands"},   {"list"},    {"picture"}};
/// The verbs of the script steps that need a headset.
constexpr std::string_view BodyVerbs[] = {"turn", "move", "aim", "button", "hands"};

std::string PathOf(const SceneObject& object) {
    return object.Parent() ? PathOf(*object.Parent()) + "/" + object.Name() : object.Name();
}

bool CanBeSeen(const SceneObject& object) {
    const RectangleTransform* rectangle = RectangleTransform::Of(object);
    if (!rectangle || !object.ActiveInHierarchy() || !rectangle->FindCanvas()) return false;
    for (const SceneObject* above = &object; above; above = above->Parent()) {
        const auto group = above->GetComponent<CanvasGroup>();
        if (group && group->Enabled() && group->Alpha() <= 0) return false;
    }
    return true;
}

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
    const Camera* eye = Camera::Main();
    if (!collider || !eye) return std::nullopt;
    const Vector3 position = eye->WorldToScreenPoint(collider->WorldBounds().centre);
    const Vector2 pixel{position.x, position.y};
    return position.z > 0 && eyes::VisibleArea().Contains(pixel) ? std::optional(pixel) : std::nullopt;
}

template <typename Visit>
void EachNamed(const std::string& name, Visit&& visit) {
    const std::string last = name.substr(name.rfind('/') + 1);
    Scenes::Get().Walk(false, [&](SceneObject& object) {
        if (object.Name() != last) return;
        const std::string path = "/" + PathOf(object);
        if (!path.ends_with("/" + name)) return;
        if (const std::optional<Vector2> place = FindOnScreen(object)) visit(object, *place);
    });
}

bool OnSameBranch(const SceneObject& a, const SceneObject& b) { return a.IsWithin(b) || b.IsWithin(a); }

/// Returns what a pointer at `place` hits: `object` itself, the object that covers it, or null. Canvases are
/// hit before objects in the world. Invisible graphics cover nothing.
const SceneObject* PointerTarget(const SceneObject& object, Vector2 place) {
    std::vector<RaycastResult> hits;
    PointerData pointer;
    pointer.position = place;
    if (const EventSystem* system = EventSystem::Current()) system->RaycastAll(pointer, hits);
    for (const RaycastResult& hit : hits) {
        if (OnSameBranch(*hit.object, object)) return &object;
        const auto graphic = hit.object->GetComponent<Graphic>();
        if (!graphic || graphic->Colour().a > 0) return hit.object.Get();
    }
    const Camera* eye = Camera::Main();
    RayHit hit;
    if (!eye || !physics::Raycast(eye->ScreenPointToRay(place), hit, eye->farPlane)) return nullptr;
    return OnSameBranch(hit.Object(), object) ? &object : &hit.Object();
}

/// Returns the screen position of an object with this name that a pointer can reach. If there are several,
/// that's the last one, because it's drawn on top.
std::optional<Vector2> FindReachable(const std::string& name, const SceneObject** which = nullptr) {
    std::optional<Vector2> found;
    EachNamed(name, [&](const SceneObject& object, Vector2 place) {
        if (!eyes::VisibleArea().Contains(place) || PointerTarget(object, place) != &object) return;
        found = place;
        if (which) *which = &object;
    });
    return found;
}

/// Returns why no object with this name can be seen or pressed.
std::string WhyUnreachable(const std::string& name) {
    const SceneObject* found = nullptr;
    Vector2 at;
    EachNamed(name, [&](const SceneObject& object, Vector2 place) {
        found = &object;
        at = place;
    });
    if (!found) return "no object with this name is visible";
    if (!eyes::VisibleArea().Contains(at)) return "it is outside the visible part of the screen";
    const SceneObject* over = PointerTarget(*found, at);
    if (over == found) over = eyes::WhatHides(*found);
    return over ? PathOf(*over) + " covers it" : "no camera renders it";
}

std::optional<KeyCode> KeyNamed(const std::string& name) {
    const std::string lower = ToLower(name);
    const bool plain = lower.size() == 1 && std::isalnum(static_cast<unsigned char>(lower[0]));
    return plain ? KeyCode(lower[0]) : EnumByName<KeyCode>(name);
}

}  // namespace

Robot::Robot(std::string_view script, std::string_view usual) {
    const size_t end = std::min(script.find('\n'), script.size());
    const bool alone = Trim(script.substr(0, end)) == "alone";
    if (!alone) ParseScript(usual);
    ParseScript(alone ? script.substr(end) : script);
}

void Robot::ParseScript(std::string_view script) {
    int number = 0;
    for (const std::string& text : Split(script, "\n")) {
        ++number;
        std::string_view line = Trim(text);
        if (line.empty() || line.front() == '#') continue;
        const auto refuse = [&](std::string_view reason) {
            throw InvalidArgumentError(Format("robot: line {0}: {1}: {2}", number, Trim(text), reason));
        };
        const auto word = [&] {
            const size_t end = line.find(' ');
            const std::string taken(line.substr(0, end));
            line = end == std::string_view::npos ? std::string_view() : Trim(line.substr(end + 1));
            return taken;
        };
        ScriptStep step{number, word(), word(), std::string(line), {}};
        const auto verb = std::find_if(std::begin(Verbs), std::end(Verbs),
                                       [&](const Verb& known) { return known.name == step.verb; });
        if (verb == std::end(Verbs)) refuse("there is no such step");
        if (step.name.empty() && step.verb != "list") refuse("the name is missing");
        while (step.numbers.size() < verb->most && !line.empty()) {
            const std::optional<float> value = ParseFloat(word());
            if (!value) break;
            step.numbers.push_back(*value);
        }
        if (step.numbers.size() != verb->numbers && step.numbers.size() != verb->most)
            refuse(verb->numbers == 1   ? "a number is missing"
                   : verb->numbers == 2 ? "two numbers have to follow the name"
                                        : "three numbers have to follow the name");
        if (step.verb == "key" && !KeyNamed(step.name)) refuse("there is no such key");
        if (step.verb == "always" && m_steps.empty())
            m_always.push_back(step.name);
        else
            m_steps.push_back(std::move(step));
    }
}

void Robot::Update() {
    auto* input = dynamic_cast<ScriptedInput*>(&InputSource::Current());
    if (!input) return;
    const double now = Application::Get().clock.UnscaledTime();
    if (m_frame == 0 && !m_between) CheckAlwaysSteps(now);
    if (m_between) {
        if (!RunStep(*m_between, *input)) return;
        m_between.reset();
        m_frame = 0;
    }
    if (Done()) return;
    if (m_since < 0) m_since = now;
    if (RunStep(m_steps.front(), *input)) {
        m_steps.pop_front();
        m_since = -1;
        m_frame = 0;
    } else if (m_frame == 0 && now - m_since > StepTimeout) {
        Fail("isn't possible: " + WhyUnreachable(m_steps.front().name));
    }
}

void Robot::CheckAlwaysSteps(double now) {
    if (m_always.empty() || now - m_looked < LookPause) return;
    m_looked = now;
    for (const std::string& name : m_always) {
        // Sees() also sets `m_start` to the object's position on the screen, where the press begins.
        if (!Sees(name, now, &m_start)) continue;
        m_between = {0, "press", name, "", {}};
        return;
    }
}

bool Robot::Sees(const std::string& name, double now, Vector2* place) {
    double& hidden = m_hidden[name];
    if (now < hidden) return false;
    bool seen = false;
    const auto look = [&](const SceneObject& object) {
        // Objects in the world need no further check: the raycasts below tell what covers them. For an object
        // on a canvas, IsVisible() draws the canvas with and without it, and compares the two pictures.
        seen = seen || !Canvas::FindAbove(&object) || (place && eyes::HasNoGraphics(object)) ||
               eyes::IsVisible(object);
        hidden = seen ? 0 : now + LookPause;
    };
    if (!place) {
        EachNamed(name, [&](const SceneObject& object, Vector2 at) {
            const SceneObject* over = eyes::IsOnOverlay(object) ? nullptr : PointerTarget(object, at);
            if (!over || !eyes::IsOnOverlay(*over)) look(object);
        });
        return seen;
    }
    const SceneObject* object = nullptr;
    const std::optional<Vector2> reached = FindReachable(name, &object);
    if (!reached) return false;
    *place = *reached;
    look(*object);
    return seen;
}

void Robot::End() {
    if (!Done()) Fail("wasn't finished before the client ended");
}

void Robot::Fail(std::string_view reason) {
    const ScriptStep& step = m_steps.front();
    m_failure = Format("robot: line {0}: {1} {2} {3}", step.line, step.verb, step.name, reason);
    m_steps.clear();
}

/// Does what the step needs in this frame. Returns true when the step is done.
bool Robot::RunStep(const ScriptStep& step, ScriptedInput& input) {
    if (step.verb == "list") {
        std::fputs(ListControls().c_str(), stdout);
        return true;
    }
    if (step.verb == "picture") {
        try {
            render::SaveScreenshot(step.name);
        } catch (const std::exception& error) {
            Fail(Format("isn't possible: {0}", error.what()));
            return false;
        }
        return true;
    }
    if (step.verb == "wait") return Sees(step.name, Application::Get().clock.UnscaledTime());
    if (step.verb == "always") {
        m_always.push_back(step.name);
        return true;
    }
    if (step.verb == "key") return HoldKey(step, input);
    if (std::ranges::count(BodyVerbs, step.verb) > 0) return RunHeadsetStep(step);
    const double now = Application::Get().clock.UnscaledTime();
    if (m_frame == 0) {
        if (step.line > 0 && !Sees(step.name, now, &m_start)) return false;
        input.MoveMouse(m_start);
    }
    ++m_frame;
    if (step.verb == "drag") return Drag(step, input);

    if (m_frame == 2) {
        // If the object has moved or is covered now, start again: its window may still be opening. Only a
        // press for an "always" step, which has line 0, ends here. CheckAlwaysSteps() can start it again.
        const std::optional<Vector2> place = FindReachable(step.name);
        if (!place || (*place - m_start).Length() > 1) {
            m_frame = 0;
            return step.line == 0;
        }
        m_pressed = now;
        input.PressButton();
    }
    if (m_frame == 3 && step.verb == "hold" && now - m_pressed < step.numbers.back()) {
        if (step.numbers.size() == 3) input.MoveMouse(m_start + Vector2{step.numbers[0], step.numbers[1]});
        m_frame = 2;
    }
    if (m_frame == 3) input.ReleaseButton();
    if (m_frame == 4 && step.verb == "type" && !TypeOnScreenKeyboard(step)) {
        if (FindReachable("Space")) {
            Fail("needs keys that the keyboard doesn't show");
            return false;
        }
        input.TypeKey(KeyCode::End);
        input.Type(step.rest);
    }
    // Some input modules, such as the one for lasers, report a click only ClickDelay() seconds after the
    // press. Wait twice as long, so that the click has been handled before the next step begins.
    const EventSystem* system = EventSystem::Current();
    const double pause = system && system->ActiveModule() ? system->ActiveModule()->ClickDelay() : 0;
    if (pause > 0 && now - m_pressed < 2 * pause) m_frame = std::min(m_frame, 4);
    return m_frame == 5;
}

bool Robot::TypeOnScreenKeyboard(const ScriptStep& step) {
    const std::u32string letters = ToCodePoints(step.rest);
    // On the on-screen keyboard, each key's object is named after its letter.
    const auto key = [](char32_t letter) {
        return letter == U' ' ? "Space" : ToUtf8(std::u32string(1, letter));
    };
    if (letters.empty() || !FindReachable(key(letters.front()))) return false;
    std::deque<ScriptStep> presses;
    for (const char32_t letter : letters) presses.push_back({step.line, "press", key(letter), "", {}});
    m_steps.insert(m_steps.begin() + 1, presses.begin(), presses.end());
    return true;
}

bool Robot::RunHeadsetStep(const ScriptStep& step) {
    SimulatedHeadset* headset = SimulatedHeadset::Current();
    const auto node = EnumByName<TrackedNode>(step.name);
    const std::vector<float>& n = step.numbers;
    if (!headset) return false;
    if (step.verb == "hands") {
        headset->EnableControllers(step.name != "away");
    } else if (step.verb == "button") {
        const double now = Application::Get().clock.UnscaledTime();
        if (m_frame++ == 0) {
            m_pressed = now;
            Input::Get().SetNamedButton(step.name, true);
        }
        if (now - m_pressed < n[0]) return false;
        Input::Get().SetNamedButton(step.name, false);
    } else if (!node) {
        return false;
    } else if (step.verb == "turn" || step.verb == "move") {
        // The camera follows the head some frames later. Wait for it, because the next step looks for objects
        // in the camera's view.
        constexpr int Follows = 4;
        if (m_frame++ == 0) {
            if (step.verb == "turn")
                headset->TurnHead({n[0], n[1]});
            else
                headset->Move(*node, {n[0], n[1], n[2]});
        }
        return m_frame > Follows;
    } else {
        SceneObject* thing = Scenes::Get().Find(step.rest);
        if (!thing) return false;
        const auto collider = thing->GetComponentBelow<Collider>();
        headset->Aim(*node, collider ? collider->WorldBounds().centre : thing->Transform().Position());
    }
    return true;
}

bool Robot::HoldKey(const ScriptStep& step, ScriptedInput& input) {
    const double now = Application::Get().clock.UnscaledTime();
    if (m_frame++ == 0) {
        m_pressed = now;
        input.SetKey(*KeyNamed(step.name), true);
    }
    if (now - m_pressed < step.numbers[0]) return false;
    input.SetKey(*KeyNamed(step.name), false);
    return true;
}

bool Robot::Drag(const ScriptStep& step, ScriptedInput& input) {
    const Vector2 whole{step.numbers[0], step.numbers[1]};
    // In a headset, the press takes effect some frames later. Keep the pointer still until then, so that the
    // drag begins at the right place.
    const int held = SimulatedHeadset::Current() ? 6 : 2;
    if (m_frame == 2) input.PressButton();
    if (m_frame > held)
        input.MoveMouse(m_start + whole * Clamp01(static_cast<float>(m_frame - held) / DragFrames));
    if (m_frame == DragFrames + held + 1) input.ReleaseButton();
    return m_frame == DragFrames + held + 2;
}

std::string Robot::ListControls() {
    std::string lines;
    for (Canvas* canvas : Canvas::Roots()) {
        canvas->Owner().Walk(false, [&](SceneObject& object) {
            const auto control = object.GetComponent<Selectable>();
            const auto text = object.GetComponent<TextGraphic>();
            if ((!control && !text) || !CanBeSeen(object)) return;
            lines += PathOf(object) + " " + (control ? control->Type().Name() : text->Type().Name());
            if (control && !control->IsInteractable()) lines += " (disabled)";
            if (text) lines += " " + ReplaceAll(text->Text(), "\n", " ");
            lines += "\n";
        });
    }
    return lines;
}

}  // namespace engine::ui
