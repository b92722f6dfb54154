#include "engine/ui/Robot.h"

#include <cstdio>

#include "engine/base/Log.h"
#include "engine/render/Texture.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

namespace {

constexpr double Patience = 30;
constexpr int DragFrames = 10;

std::string PathOf(const SceneObject& object) {
    return object.Parent() ? PathOf(*object.Parent()) + "/" + object.Name() : object.Name();
}

bool CanBeSeen(const SceneObject& object) {
    const RectangleTransform* rectangle = RectangleTransform::Of(object);
    if (!rectangle || !object.ActiveInHierarchy() || !rectangle->FindCanvas()) return false;
    for (const SceneObject* above = &object; above; above = above->Parent()) {
        const auto* group = above->GetComponent<CanvasGroup>();
        if (group && group->Enabled() && group->Alpha() <= 0) return false;
    }
    return true;
}

template <typename Visit>
void EachNamed(const std::string& name, Visit&& visit) {
    Scenes::Get().Walk(false, [&](SceneObject& object) {
        const std::string path = "/" + PathOf(object);
        if (path.ends_with("/" + name) && CanBeSeen(object)) visit(object);
    });
}

Vector2 CentreOf(const SceneObject& object) {
    const RectangleTransform& rectangle = *RectangleTransform::Of(object);
    const Vector2 centre = rectangle.Rect().Centre();
    return WorldToScreen(rectangle.FindCanvas()->EventCamera(),
                         rectangle.WorldMatrix().Point({centre.x, centre.y, 0}));
}

/// The last one of that name that a pointer reaches: it lies on top.
SceneObject* FindReachable(const std::string& name) {
    const EventSystem* system = EventSystem::Current();
    SceneObject* found = nullptr;
    std::vector<RaycastResult> hits;
    EachNamed(name, [&](SceneObject& object) {
        PointerData pointer;
        pointer.position = CentreOf(object);
        if (system) system->CastAll(pointer, hits);
        const SceneObject* hit = hits.empty() ? nullptr : hits.front().object.Get();
        if (hit && (hit->IsWithin(object) || object.IsWithin(*hit))) found = &object;
    });
    return found;
}

}  // namespace

Robot::Robot(std::string_view script) {
    int number = 0;
    for (const std::string& text : Split(script, "\n")) {
        ++number;
        std::string_view line = Trim(text);
        if (line.empty() || line.front() == '#') continue;
        const auto word = [&] {
            const size_t end = line.find(' ');
            const std::string taken(line.substr(0, end));
            line = end == std::string_view::npos ? std::string_view() : Trim(line.substr(end + 1));
            return taken;
        };
        Order order{number, word(), word(), {}};
        order.rest = line;
        m_steps.push_back(std::move(order));
    }
}

void Robot::Step() {
    auto* input = dynamic_cast<ScriptedInput*>(&InputSource::Current());
    if (Done() || !input) return;
    const double now = Application::Get().clock.UnscaledTime();
    if (m_since < 0) m_since = now;
    const Order order = m_steps.front();
    if (Act(order, *input)) {
        m_steps.pop_front();
        m_since = -1;
        m_frame = 0;
    } else if (m_frame == 0 && now - m_since > Patience) {
        m_failure = Format("robot: line {0}: {1} {2} isn't possible", order.line, order.verb, order.name);
        std::fprintf(stderr, "%s\n", m_failure.c_str());
        m_steps.clear();
    }
}

/// True when the step is done.
bool Robot::Act(const Order& order, ScriptedInput& input) {
    if (order.verb == "list") {
        std::fputs(List().c_str(), stdout);
        return true;
    }
    if (order.verb == "wait") {
        bool seen = false;
        EachNamed(order.name, [&](SceneObject&) { seen = true; });
        return seen;
    }
    if (order.verb != "press" && order.verb != "type" && order.verb != "drag") return false;
    if (m_frame == 0) {
        const SceneObject* target = FindReachable(order.name);
        if (!target) return false;
        m_start = CentreOf(*target);
        input.MoveMouse(m_start);
    }
    ++m_frame;
    if (m_frame == 2) input.Press();
    if (order.verb == "drag") return Drag(order, input);
    if (m_frame == 3) input.Release();
    if (order.verb == "type" && m_frame == 4) {
        input.Key(KeyCode::End);
        input.Type(order.rest);
    }
    return m_frame == 5;
}

bool Robot::Drag(const Order& order, ScriptedInput& input) {
    const std::vector<std::string> way = Split(order.rest, " ");
    const Vector2 whole{ParseFloat(way.front()).value_or(0), ParseFloat(way.back()).value_or(0)};
    if (m_frame > 2) {
        input.MoveMouse(m_start + whole * Clamp01(static_cast<float>(m_frame - 2) / DragFrames));
    }
    if (m_frame == DragFrames + 3) input.Release();
    return m_frame == DragFrames + 4;
}

std::string Robot::List() {
    std::string lines;
    for (Canvas* canvas : Canvas::All()) {
        canvas->Owner().Walk(false, [&](SceneObject& object) {
            const auto* control = object.GetComponent<Selectable>();
            const auto* text = object.GetComponent<TextGraphic>();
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
