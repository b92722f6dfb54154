#include "engine/input/Robot.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <iterator>

#include "engine/base/Describe.h"
#include "engine/base/Errors.h"
#include "engine/input/RobotEyes.h"
#include "engine/input/ScriptedHeadset.h"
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

constexpr double Patience = 30;
constexpr int DragFrames = 10;
/// Seconds between two looks for what should always be pressed.
constexpr double LookPause = 0.25;

struct Verb {
    std::string_view name;
    /// How many follow the object's name, and how many may.
    size_t numbers = 0, most = numbers;
};
constexpr Verb Verbs[] = {{"wait"},      {"press"},   {"always"},  {"hold", 1, 3}, {"key", 1},
                          {"type"},      {"drag", 2}, {"turn", 2}, {"move", 3},    {"aim"},
                          {"button", 1}, {"hands"},   {"list"},    {"picture"}};
/// These need a headset.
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

Vector2 CentreOf(const SceneObject& object) {
    const RectangleTransform& rectangle = *RectangleTransform::Of(object);
    const Vector2 centre = rectangle.Rect().Centre();
    return WorldToScreen(rectangle.FindCanvas()->EventCamera(),
                         rectangle.WorldMatrix().Point({centre.x, centre.y, 0}));
}

/// Where the screen shows an object: one on a canvas, or a thing in the world with a collider.
std::optional<Vector2> PlaceOf(const SceneObject& object) {
    if (CanBeSeen(object)) return CentreOf(object);
    const auto collider = object.GetComponentBelow<Collider>();
    const Camera* eye = Camera::Main();
    if (!collider || !eye) return std::nullopt;
    const Vector3 place = eye->WorldToScreenPoint(collider->WorldBounds().centre);
    const Vector2 pixel{place.x, place.y};
    return place.z > 0 && eyes::View().Contains(pixel) ? std::optional(pixel) : std::nullopt;
}

template <typename Visit>
void EachNamed(const std::string& name, Visit&& visit) {
    const std::string last = name.substr(name.rfind('/') + 1);
    Scenes::Get().Walk(false, [&](SceneObject& object) {
        if (object.Name() != last) return;
        const std::string path = "/" + PathOf(object);
        if (!path.ends_with("/" + name)) return;
        if (const std::optional<Vector2> place = PlaceOf(object)) visit(object, *place);
    });
}

bool AreOne(const SceneObject& a, const SceneObject& b) { return a.IsWithin(b) || b.IsWithin(a); }

/// What a pointer there meets: the object, or else what lies over it. Canvases come first, then things in the
/// world. What can't be seen hides nothing.
const SceneObject* Met(const SceneObject& object, Vector2 place) {
    std::vector<RaycastResult> hits;
    PointerData pointer;
    pointer.position = place;
    if (const EventSystem* system = EventSystem::Current()) system->CastAll(pointer, hits);
    for (const RaycastResult& hit : hits) {
        if (AreOne(*hit.object, object)) return &object;
        const auto graphic = hit.object->GetComponent<Graphic>();
        if (!graphic || graphic->Colour().a > 0) return hit.object.Get();
    }
    const Camera* eye = Camera::Main();
    RayHit hit;
    if (!eye || !physics::Raycast(eye->ScreenPointToRay(place), hit, eye->farPlane)) return nullptr;
    return AreOne(hit.Object(), object) ? &object : &hit.Object();
}

/// The place of the last one of that name that a pointer reaches: it lies on top.
std::optional<Vector2> FindReachable(const std::string& name, const SceneObject** which = nullptr) {
    std::optional<Vector2> found;
    EachNamed(name, [&](const SceneObject& object, Vector2 place) {
        if (!eyes::View().Contains(place) || Met(object, place) != &object) return;
        found = place;
        if (which) *which = &object;
    });
    return found;
}

/// Why nobody sees or reaches anything of that name.
std::string Hindrance(const std::string& name) {
    const SceneObject* found = nullptr;
    Vector2 at;
    EachNamed(name, [&](const SceneObject& object, Vector2 place) {
        found = &object;
        at = place;
    });
    if (!found) return "nothing of that name is in view";
    if (!eyes::View().Contains(at)) return "it lies outside what can be seen";
    const SceneObject* over = Met(*found, at);
    if (over == found) over = eyes::WhatHides(*found);
    return over ? PathOf(*over) + " lies over it" : "no camera shows it";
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
    if (!alone) Read(usual);
    Read(alone ? script.substr(end) : script);
}

void Robot::Read(std::string_view script) {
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
        Order order{number, word(), word(), std::string(line), {}};
        const auto verb = std::find_if(std::begin(Verbs), std::end(Verbs),
                                       [&](const Verb& known) { return known.name == order.verb; });
        if (verb == std::end(Verbs)) refuse("there is no such step");
        if (order.name.empty() && order.verb != "list") refuse("the name is missing");
        while (order.numbers.size() < verb->most && !line.empty()) {
            const std::optional<float> value = ParseFloat(word());
            if (!value) break;
            order.numbers.push_back(*value);
        }
        if (order.numbers.size() != verb->numbers && order.numbers.size() != verb->most)
            refuse(verb->numbers == 1   ? "a number is missing"
                   : verb->numbers == 2 ? "two numbers have to follow the name"
                                        : "three numbers have to follow the name");
        if (order.verb == "key" && !KeyNamed(order.name)) refuse("there is no such key");
        if (order.verb == "always" && m_steps.empty())
            m_always.push_back(order.name);
        else
            m_steps.push_back(std::move(order));
    }
}

void Robot::Step() {
    auto* input = dynamic_cast<ScriptedInput*>(&InputSource::Current());
    if (!input) return;
    const double now = Application::Get().clock.UnscaledTime();
    if (m_frame == 0 && !m_between) LookForMore(now);
    if (m_between) {
        if (!Act(*m_between, *input)) return;
        m_between.reset();
        m_frame = 0;
    }
    if (Done()) return;
    if (m_since < 0) m_since = now;
    if (Act(m_steps.front(), *input)) {
        m_steps.pop_front();
        m_since = -1;
        m_frame = 0;
    } else if (m_frame == 0 && now - m_since > Patience) {
        Fail("isn't possible: " + Hindrance(m_steps.front().name));
    }
}

void Robot::LookForMore(double now) {
    if (m_always.empty() || now - m_looked < LookPause) return;
    m_looked = now;
    for (const std::string& name : m_always) {
        // Its place is where the press begins.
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
        // Of things in the world it's the way there that counts.
        seen = seen || !Canvas::Above(&object) || (place && eyes::IsBare(object)) || eyes::See(object);
        hidden = seen ? 0 : now + LookPause;
    };
    if (!place) {
        EachNamed(name, [&](const SceneObject& object, Vector2 at) {
            const SceneObject* over = eyes::LiesOnScreen(object) ? nullptr : Met(object, at);
            if (!over || !eyes::LiesOnScreen(*over)) look(object);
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
    if (!Done()) Fail("wasn't done before the end");
}

void Robot::Fail(std::string_view reason) {
    const Order& order = m_steps.front();
    m_failure = Format("robot: line {0}: {1} {2} {3}", order.line, order.verb, order.name, reason);
    m_steps.clear();
}

/// True when the step is done.
bool Robot::Act(const Order& order, ScriptedInput& input) {
    if (order.verb == "list") {
        std::fputs(List().c_str(), stdout);
        return true;
    }
    if (order.verb == "picture") {
        try {
            render::SavePicture(order.name);
        } catch (const std::exception& error) {
            Fail(Format("isn't possible: {0}", error.what()));
            return false;
        }
        return true;
    }
    if (order.verb == "wait") return Sees(order.name, Application::Get().clock.UnscaledTime());
    if (order.verb == "always") {
        m_always.push_back(order.name);
        return true;
    }
    if (order.verb == "key") return HoldKey(order, input);
    if (std::ranges::count(BodyVerbs, order.verb) > 0) return MoveBody(order);
    const double now = Application::Get().clock.UnscaledTime();
    if (m_frame == 0) {
        if (order.line > 0 && !Sees(order.name, now, &m_start)) return false;
        input.MoveMouse(m_start);
    }
    ++m_frame;
    if (order.verb == "drag") return Drag(order, input);

    if (m_frame == 2) {
        // A window that has just opened may still take its place.
        const std::optional<Vector2> place = FindReachable(order.name);
        if (!place || (*place - m_start).Length() > 1) {
            m_frame = 0;
            return order.line == 0;
        }
        m_pressed = now;
        input.Press();
    }
    if (m_frame == 3 && order.verb == "hold" && now - m_pressed < order.numbers.back()) {
        if (order.numbers.size() == 3) input.MoveMouse(m_start + Vector2{order.numbers[0], order.numbers[1]});
        m_frame = 2;
    }
    if (m_frame == 3) input.Release();
    if (m_frame == 4 && order.verb == "type" && !TypeOnKeys(order)) {
        if (FindReachable("Space")) {
            Fail("needs keys that the keyboard doesn't show");
            return false;
        }
        input.Key(KeyCode::End);
        input.Type(order.rest);
    }
    // A laser needs a moment until its next press counts.
    const EventSystem* system = EventSystem::Current();
    const double pause = system && system->ActiveModule() ? system->ActiveModule()->PressPause() : 0;
    if (pause > 0 && now - m_pressed < 2 * pause) m_frame = std::min(m_frame, 4);
    return m_frame == 5;
}

bool Robot::TypeOnKeys(const Order& order) {
    const std::u32string letters = ToCodePoints(order.rest);
    // Keys have the names of their letters.
    const auto key = [](char32_t letter) {
        return letter == U' ' ? "Space" : ToUtf8(std::u32string(1, letter));
    };
    if (letters.empty() || !FindReachable(key(letters.front()))) return false;
    std::deque<Order> presses;
    for (const char32_t letter : letters) presses.push_back({order.line, "press", key(letter), "", {}});
    m_steps.insert(m_steps.begin() + 1, presses.begin(), presses.end());
    return true;
}

bool Robot::MoveBody(const Order& order) {
    ScriptedHeadset* headset = ScriptedHeadset::Current();
    const auto node = EnumByName<TrackedNode>(order.name);
    const std::vector<float>& n = order.numbers;
    if (!headset) return false;
    if (order.verb == "hands") {
        headset->SetHands(order.name != "away");
    } else if (order.verb == "button") {
        const double now = Application::Get().clock.UnscaledTime();
        if (m_frame++ == 0) {
            m_pressed = now;
            Input::Get().SetNamed(order.name, true);
        }
        if (now - m_pressed < n[0]) return false;
        Input::Get().SetNamed(order.name, false);
    } else if (!node) {
        return false;
    } else if (order.verb == "turn" || order.verb == "move") {
        // The view follows some frames later, and the next step looks for places in it.
        constexpr int Follows = 4;
        if (m_frame++ == 0) {
            if (order.verb == "turn")
                headset->TurnHead({n[0], n[1]});
            else
                headset->Move(*node, {n[0], n[1], n[2]});
        }
        return m_frame > Follows;
    } else {
        SceneObject* thing = Scenes::Get().Find(order.rest);
        if (!thing) return false;
        const auto collider = thing->GetComponentBelow<Collider>();
        headset->Aim(*node, collider ? collider->WorldBounds().centre : thing->Transform().Position());
    }
    return true;
}

bool Robot::HoldKey(const Order& order, ScriptedInput& input) {
    const double now = Application::Get().clock.UnscaledTime();
    if (m_frame++ == 0) {
        m_pressed = now;
        input.SetKey(*KeyNamed(order.name), true);
    }
    if (now - m_pressed < order.numbers[0]) return false;
    input.SetKey(*KeyNamed(order.name), false);
    return true;
}

bool Robot::Drag(const Order& order, ScriptedInput& input) {
    const Vector2 whole{order.numbers[0], order.numbers[1]};
    // A laser's trigger is a few frames behind the mouse: the drag begins where the press was meant.
    const int held = ScriptedHeadset::Current() ? 6 : 2;
    if (m_frame == 2) input.Press();
    if (m_frame > held)
        input.MoveMouse(m_start + whole * Clamp01(static_cast<float>(m_frame - held) / DragFrames));
    if (m_frame == DragFrames + held + 1) input.Release();
    return m_frame == DragFrames + held + 2;
}

std::string Robot::List() {
    std::string lines;
    for (Canvas* canvas : Canvas::All()) {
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
