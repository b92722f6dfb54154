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

/// Returns whether result `a` belongs before `b` when the results are sorted from front to back. Until then,
/// `index` is the order in which they were found. It decides between results that are otherwise equal,
/// because std::sort doesn't keep their order.
bool IsInFrontOf(const RaycastResult& a, const RaycastResult& b) {
    // A ray caster returns its own results from front to back.
    if (a.caster == b.caster) return a.index < b.index;

    const int priorityOfA = a.caster->Priority(), priorityOfB = b.caster->Priority();
    if (priorityOfA != priorityOfB) return priorityOfA > priorityOfB;

    const bool areOverlays = !a.camera && !b.camera;
    if (areOverlays) {
        // The overlay with the higher sorting order is on top. If both have the same order, it's the one that
        // was found later.
        if (a.sortingOrder != b.sortingOrder) return a.sortingOrder > b.sortingOrder;
        return a.index > b.index;
    }

    if (a.distance != b.distance) return a.distance < b.distance;
    return a.index < b.index;
}

}  // namespace

// --- InputModule

void InputModule::OnJoin() { Modules().push_back(this); }
void InputModule::OnLeave() { std::erase(Modules(), this); }

void InputModule::SetHovered(PointerData& pointer, SceneObject* target) {
    // If the entered object was destroyed, go on even if `target` is null: the object's parents must still
    // get Exit.
    const bool isUnchanged = pointer.entered && pointer.entered.Get() == target;
    if (isUnchanged) return;

    // Find the nearest object that contains both the old and the new one. The pointer stays over it.
    const auto containsOldObject = [&](const SceneObject& object) {
        return pointer.entered && pointer.entered->IsWithin(object);
    };
    SceneObject* commonParent = target;
    while (commonParent && !containsOldObject(*commonParent)) commonParent = commonParent->Parent();

    // Use the list of entered objects, not the hierarchy: objects may have been moved or destroyed since they
    // were entered.
    while (!pointer.hovered.empty()) {
        const Ref<SceneObject> innermost = pointer.hovered.front();
        const bool staysHovered = innermost && innermost.Get() == commonParent;
        if (staysHovered) break;

        pointer.hovered.erase(pointer.hovered.begin());
        if (innermost) SendExit(*innermost, pointer);
    }

    // Insert the new objects at the front, because the list begins with the innermost object.
    pointer.entered = target;
    ptrdiff_t newCount = 0;
    for (SceneObject* object = target; object && object != commonParent; object = object->Parent()) {
        pointer.hovered.insert(pointer.hovered.begin() + newCount, object);
        ++newCount;
    }

    // Copy the new objects first: a handler that disables the event system changes the list.
    const std::vector<Ref<SceneObject>> newlyHovered(pointer.hovered.begin(),
                                                     pointer.hovered.begin() + newCount);
    for (const Ref<SceneObject>& object : newlyHovered) {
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
    // Only objects that take typed text handle this event.
    return selected && Handles<UpdateSelectedHandler>(*selected);
}

void EventSystem::SetSelected(SceneObject* object) {
    // Ignore calls that come from the handlers below. Otherwise, two handlers that each select another object
    // would call each other forever.
    if (m_isNotifying) return;
    if (m_selected == object) return;

    m_isNotifying = true;
    const Ref<SceneObject> deselected = m_selected;
    m_selected = object;

    EventData deselection;
    if (deselected) Send<DeselectHandler>(deselected.Get(), deselection);
    EventData selection;
    if (m_selected) Send<SelectHandler>(m_selected.Get(), selection);
    m_isNotifying = false;
}

void EventSystem::RaycastAll(const PointerData& pointer, std::vector<RaycastResult>& results) const {
    results.clear();
    for (size_t i = 0; i < RayCaster::All().size(); ++i) {
        const size_t firstOfCaster = results.size();
        RayCaster::All()[i]->Cast(pointer, results);

        // Each caster returns its hits from front to back. But on a canvas, a widget can cover another one
        // that is nearer to the camera. Give the covered one the same distance, or the comparisons in
        // std::sort() below would contradict each other.
        for (size_t k = firstOfCaster + 1; k < results.size(); ++k)
            results[k].distance = std::max(results[k].distance, results[k - 1].distance);
    }

    std::sort(results.begin(), results.end(), IsInFrontOf);
    for (size_t i = 0; i < results.size(); ++i) results[i].index = static_cast<int>(i);
}

bool EventSystem::IsPointerOver(int pointer) const { return m_module && m_module->IsPointerOver(pointer); }

/// Deactivates the input module in use, and activates the first one that works on the current device.
void EventSystem::SwitchModule() {
    if (m_module) m_module->Deactivate();
    m_module = nullptr;
    for (InputModule* module : Modules()) {
        if (!module->ShouldActivate()) continue;
        m_module = module;
        module->Activate();
        break;
    }
}

void EventSystem::ProcessInput() {
    const bool canKeepModule = m_module && m_module->ShouldActivate();
    if (!canKeepModule) SwitchModule();
    if (m_module) m_module->Process();

    const bool isSelectionHidden = m_selected && !m_selected->ActiveInHierarchy();
    if (isSelectionHidden) SetSelected(nullptr);
}

}  // namespace engine::ui
