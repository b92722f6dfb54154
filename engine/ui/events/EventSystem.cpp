#include "engine/ui/events/EventSystem.h"

#include <algorithm>

#include "engine/ui/events/RayCaster.h"

namespace engine::ui {

namespace {

std::vector<EventSystem*>& Systems() {
    static std::vector<EventSystem*> systems;
    return systems;
}

std::vector<InputModule*>& Modules() {
    static std::vector<InputModule*> modules;
    return modules;
}

}  // namespace

// --- InputModule

void InputModule::OnJoin() { Modules().push_back(this); }
void InputModule::OnLeave() { std::erase(Modules(), this); }

void InputModule::SetHovered(PointerData& pointer, SceneObject* target) {
    if (pointer.entered && pointer.entered.Get() == target) return;
    SceneObject* common = target;
    while (common && !(pointer.entered && pointer.entered->IsWithin(*common))) common = common->Parent();

    // Use the list of entered objects, not the hierarchy: objects may have been moved or destroyed since they
    // were entered.
    while (!pointer.hovered.empty() &&
           (!pointer.hovered.front() || pointer.hovered.front().Get() != common)) {
        const Ref<SceneObject> left = pointer.hovered.front();
        pointer.hovered.erase(pointer.hovered.begin());
        if (left) SendExit(*left, pointer);
    }
    pointer.entered = target;
    size_t place = 0;
    for (SceneObject* object = target; object && object != common; object = object->Parent()) {
        pointer.hovered.insert(pointer.hovered.begin() + static_cast<ptrdiff_t>(place++), object);
    }
    for (const Ref<SceneObject>& object :
         std::vector(pointer.hovered.begin(), pointer.hovered.begin() + static_cast<ptrdiff_t>(place))) {
        if (object) SendEnter(*object, pointer);
    }
}

void InputModule::SendEnter(SceneObject& object, PointerData& pointer) {
    Send<EnterHandler>(&object, pointer);
}
void InputModule::SendExit(SceneObject& object, PointerData& pointer) { Send<ExitHandler>(&object, pointer); }

// --- EventSystem

Maybe<EventSystem> EventSystem::Current() { return Systems().empty() ? nullptr : Systems().front(); }

void EventSystem::OnJoin() { Systems().push_back(this); }

void EventSystem::OnLeave() {
    std::erase(Systems(), this);
    if (m_module) m_module->Deactivate();
    m_module = nullptr;
}

bool EventSystem::IsTyping() {
    const auto events = Current();
    const SceneObject* selected = events ? events->Selected() : nullptr;
    return selected && Handles<UpdateSelectedHandler>(*selected);
}

void EventSystem::SetSelected(SceneObject* object) {
    // Ignore calls that come from the handlers below. Otherwise, two handlers that each select another object
    // would call each other forever.
    if (m_selecting || (object ? m_selected == object : !m_selected)) return;
    m_selecting = true;
    const Ref<SceneObject> before = m_selected;
    m_selected = object;
    EventData data;
    if (before) Send<DeselectHandler>(before.Get(), data);
    data = {};
    if (m_selected) Send<SelectHandler>(m_selected.Get(), data);
    m_selecting = false;
}

void EventSystem::RaycastAll(const PointerData& pointer, std::vector<RaycastResult>& results) const {
    results.clear();
    for (size_t i = 0; i < RayCaster::All().size(); ++i) {
        const size_t first = results.size();
        RayCaster::All()[i]->Cast(pointer, results);
        // On a canvas, a widget can cover another one that is nearer to the camera. Give the covered one the
        // same distance, or the comparisons in std::sort() below would contradict each other.
        for (size_t k = first + 1; k < results.size(); ++k)
            results[k].distance = std::max(results[k].distance, results[k - 1].distance);
    }
    // Until the list is sorted, `index` is the order in which the results were found. It decides between
    // results that are otherwise equal, because std::sort doesn't keep their order.
    std::sort(results.begin(), results.end(), [](const RaycastResult& a, const RaycastResult& b) {
        if (a.caster == b.caster) return a.index < b.index;
        const int first = a.caster->Priority(), second = b.caster->Priority();
        if (first != second) return first > second;
        // Of two overlays, the one with the higher sorting order is on top. If both have the same order, it's
        // the one that was found later.
        if (!a.camera && !b.camera)
            return a.sortingOrder != b.sortingOrder ? a.sortingOrder > b.sortingOrder : a.index > b.index;
        return a.distance != b.distance ? a.distance < b.distance : a.index < b.index;
    });
    for (size_t i = 0; i < results.size(); ++i) results[i].index = static_cast<int>(i);
}

bool EventSystem::IsPointerOver(int pointer) const { return m_module && m_module->IsPointerOver(pointer); }

void EventSystem::ProcessInput() {
    if (!m_module || !m_module->ShouldActivate()) {
        if (m_module) m_module->Deactivate();
        m_module = nullptr;
        for (InputModule* module : Modules()) {
            if (!module->ShouldActivate()) continue;
            m_module = module;
            module->Activate();
            break;
        }
    }
    if (m_module) m_module->Process();
    if (m_selected && !m_selected->ActiveInHierarchy()) SetSelected(nullptr);
}

}  // namespace engine::ui
