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

void InputModule::Hover(PointerData& pointer, SceneObject* target) {
    if (pointer.entered && pointer.entered.Get() == target) return;
    SceneObject* common = target;
    while (common && !(pointer.entered && pointer.entered->IsWithin(*common))) common = common->Parent();

    // The list, not the hierarchy, knows who was entered: objects may have moved or gone since.
    while (!pointer.hovered.empty() &&
           (!pointer.hovered.front() || pointer.hovered.front().Get() != common)) {
        const Ref<SceneObject> left = pointer.hovered.front();
        pointer.hovered.erase(pointer.hovered.begin());
        if (left) Exit(*left, pointer);
    }
    pointer.entered = target;
    size_t place = 0;
    for (SceneObject* object = target; object && object != common; object = object->Parent()) {
        pointer.hovered.insert(pointer.hovered.begin() + static_cast<ptrdiff_t>(place++), object);
    }
    for (const Ref<SceneObject>& object :
         std::vector(pointer.hovered.begin(), pointer.hovered.begin() + static_cast<ptrdiff_t>(place))) {
        if (object) Enter(*object, pointer);
    }
}

void InputModule::Enter(SceneObject& object, PointerData& pointer) { Send<EnterHandler>(&object, pointer); }
void InputModule::Exit(SceneObject& object, PointerData& pointer) { Send<ExitHandler>(&object, pointer); }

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
    // A receiver that selects something in turn would never end.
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

void EventSystem::CastAll(const PointerData& pointer, std::vector<RaycastResult>& results) const {
    results.clear();
    for (size_t i = 0; i < RayCaster::All().size(); ++i) RayCaster::All()[i]->Cast(pointer, results);
    // The index is still the order found, so nothing is left to chance.
    std::sort(results.begin(), results.end(), [](const RaycastResult& a, const RaycastResult& b) {
        if (a.caster == b.caster) return a.index < b.index;
        const int first = a.caster->Priority(), second = b.caster->Priority();
        if (first != second) return first > second;
        // Of two overlays the later one lies on top.
        if (!a.camera && !b.camera)
            return a.sortingOrder != b.sortingOrder ? a.sortingOrder > b.sortingOrder : a.index > b.index;
        return a.distance != b.distance ? a.distance < b.distance : a.index < b.index;
    });
    for (size_t i = 0; i < results.size(); ++i) results[i].index = static_cast<int>(i);
}

bool EventSystem::IsPointerOver(int pointer) const { return m_module && m_module->IsPointerOver(pointer); }

void EventSystem::Step() {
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
