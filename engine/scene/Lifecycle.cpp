#include "engine/scene/Lifecycle.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/scene/SceneTree.h"

namespace engine {

namespace {

constexpr uint32_t StepBits[] = {1, 2, 4};  // the flag of each StepKind in ComponentType::Callbacks

std::string DescribeCallback(const Component& component, const char* callback) {
    return Format("{0}.{1} on \"{2}\"", component.Type().Name(), callback, component.Owner().Name());
}

/// Whether a component that implements a Listener interface has ever been created. If not, NotifyBranch()
/// needn't search the hierarchy.
bool g_anyListener = false;

template <typename Call>
void RunCallback(Component& component, const char* name, Call&& call) {
    try {
        call();
    } catch (const std::exception& error) {
        LogException(DescribeCallback(component, name), error);
    } catch (...) {
        LogError("{0}: unknown error", DescribeCallback(component, name));
    }
}

}  // namespace

Lifecycle::~Lifecycle() { FreeDestroyed(); }

// --- Becoming active

void Lifecycle::Activate(const std::vector<SceneObject*>& tops) {
    Due due;
    for (SceneObject* top : tops) MarkActive(*top, due);
    for (const Ref<Component>& component : due) {
        if (component && component->Owner().ActiveInHierarchy()) Create(*component);
    }
    for (const Ref<Component>& component : due) {
        if (component) Enable(*component);
    }
}

void Lifecycle::MarkActive(SceneObject& object, Due& due) {
    if (!object.m_active || object.m_dying) return;
    object.m_activeInHierarchy = true;
    due.insert(due.end(), object.m_components.begin(), object.m_components.end());
    object.m_transform->m_children.Each([&](Transform& child) { MarkActive(child.Owner(), due); });
}

void Lifecycle::OnAdded(Component& component) {
    if (!component.Owner().ActiveInHierarchy()) return;
    const Ref<Component> added = &component;
    Create(component);
    if (added) Enable(component);
}

void Lifecycle::Create(Component& component) {
    if (component.m_stage != Component::Stage::Built) return;
    const Ref<Component> created = &component;
    component.m_stage = Component::Stage::Creating;
    component.m_creationOrder = ++m_created;
    RunCallback(component, "OnPrepare", [&] { component.OnPrepare(); });
    RunCallback(component, "OnCreated", [&] { component.OnCreated(); });
    if (created && component.m_stage == Component::Stage::Creating)
        component.m_stage = Component::Stage::Created;
}

void Lifecycle::Enable(Component& component) {
    // While OnCreated() is still running, do nothing: its caller enables the component afterwards.
    const bool due = component.m_stage == Component::Stage::Created && component.m_enabled &&
                     !component.m_enableRan && component.Owner().ActiveInHierarchy();
    if (!due) return;
    component.m_enableRan = true;
    ScheduleCallbacks(component);
    RunCallback(component, "OnJoin", [&] { component.OnJoin(); });
    RunCallback(component, "OnEnabled", [&] { component.OnEnabled(); });
}

// --- Becoming inactive

void Lifecycle::Deactivate(SceneObject& top) {
    Due due;
    MarkInactive(top, due);
    for (const Ref<Component>& component : due) {
        if (component && !component->Owner().ActiveInHierarchy()) Disable(*component);
    }
    for (const Ref<Component>& component : due) {
        if (component && !component->Owner().ActiveInHierarchy()) component->StopAllTasks();
    }
}

void Lifecycle::MarkInactive(SceneObject& object, Due& due) {
    if (!object.m_activeInHierarchy) return;
    object.m_activeInHierarchy = false;
    due.insert(due.end(), object.m_components.begin(), object.m_components.end());
    object.m_transform->m_children.Each([&](Transform& child) { MarkInactive(child.Owner(), due); });
}

void Lifecycle::Disable(Component& component) {
    if (!component.m_enableRan) return;
    component.m_enableRan = false;
    UnscheduleCallbacks(component);
    RunCallback(component, "OnDisabled", [&] { component.OnDisabled(); });
    RunCallback(component, "OnLeave", [&] { component.OnLeave(); });
}

// --- Destruction

void Lifecycle::Destroy(SceneObject& object) {
    if (object.m_dying) return;
    MarkDying(object);
    Deactivate(object);
    // A callback may add components, or objects below `object`, so repeat until all are destroyed.
    for (Due due; CollectComponents(object, due), !due.empty(); due.clear()) RunOnDestroyed(due);
    // Do nothing more if a callback has destroyed the parent, and this object with it.
    if (!object.Alive()) return;
    SceneObject* parent = object.Parent();
    SceneTree::Detach(object);
    QueueForDeletion(object);
    NotifyChildrenChanged(parent);
}

void Lifecycle::MarkDying(SceneObject& object) {
    object.m_dying = true;
    object.m_transform->m_children.Each([](Transform& child) { MarkDying(child.Owner()); });
}

void Lifecycle::CollectComponents(SceneObject& object, Due& due) {
    for (Component* component : object.m_components) {
        if (component->m_stage != Component::Stage::Destroyed) due.push_back(component);
    }
    object.m_transform->m_children.Each([&](Transform& child) { CollectComponents(child.Owner(), due); });
}

void Lifecycle::RunOnDestroyed(const Due& due) {
    for (const Ref<Component>& component : due) {
        if (component) Disable(*component);
        // OnDisabled() may have destroyed the component.
        if (!component || component->m_stage == Component::Stage::Destroyed) continue;
        component->StopAllTasks();
        const bool created = component->m_stage != Component::Stage::Built;
        component->m_stage = Component::Stage::Destroyed;
        if (created) RunCallback(*component, "OnDestroyed", [&] { component->OnDestroyed(); });
    }
}

void Lifecycle::QueueForDeletion(SceneObject& object) {
    object.m_dying = true;
    object.m_scene = nullptr;
    object.m_activeInHierarchy = false;
    for (Component* component : object.m_components) QueueForDeletion(*component);
    object.m_transform->m_children.Each([&](Transform& child) { QueueForDeletion(child.Owner()); });
    object.InvalidateRefs();
    m_deadObjects.push_back(&object);
}

void Lifecycle::QueueForDeletion(Component& component) {
    component.InvalidateRefs();
    m_deadComponents.push_back(&component);
}

void Lifecycle::Destroy(Component& component) {
    if (component.m_stage == Component::Stage::Destroyed || component.Owner().m_dying) return;
    if (&component == component.Owner().m_transform) {
        LogError("The transform of \"{0}\" can't be destroyed without its object", component.Owner().Name());
        return;
    }
    RunOnDestroyed({&component});
    // Do nothing more if a callback has destroyed the component's object, and the component with it.
    if (!component.Alive()) return;
    std::erase(component.Owner().m_components, &component);
    QueueForDeletion(component);
}

void Lifecycle::FreeDestroyed() {
    // Destructors may destroy more objects, so repeat until nothing is left.
    while (!m_deadComponents.empty() || !m_deadObjects.empty()) {
        const std::vector<Component*> components = std::exchange(m_deadComponents, {});
        const std::vector<SceneObject*> objects = std::exchange(m_deadObjects, {});
        for (Component* component : components) delete component;
        for (SceneObject* object : objects) delete object;
    }
}

// --- Listeners

void Lifecycle::SetHasListeners(SceneObject& object) { object.m_hasListeners = g_anyListener = true; }

void Lifecycle::NotifyBranch(SceneObject& object, void (HierarchyListener::*event)()) {
    if (!g_anyListener) return;
    std::vector<Ref<SceneObject>> objects;
    object.Walk(false, [&](SceneObject& below) {
        if (below.m_hasListeners) objects.emplace_back(&below);
    });
    for (const Ref<SceneObject>& below : objects) {
        if (below) NotifyListeners(*below, event);
    }
}

// --- Frame steps

void Lifecycle::ScheduleCallbacks(Component& component) {
    if (!component.m_started) {
        const bool waits = (component.m_type->m_callbacks & ~ComponentType::Listens) != 0;
        if (waits) m_starts.push_back(&component);
        return;
    }
    for (int kind = 0; kind < StepKinds; ++kind) {
        if (!(component.m_type->m_callbacks & StepBits[kind])) continue;
        component.m_places[kind] = static_cast<uint32_t>(m_lists[kind].places.size());
        m_lists[kind].places.push_back(&component);
    }
}

void Lifecycle::UnscheduleCallbacks(Component& component) {
    for (int kind = 0; kind < StepKinds; ++kind) {
        uint32_t& place = component.m_places[kind];
        if (place == Component::NoPlace) continue;
        m_lists[kind].places[place] = nullptr;
        ++m_lists[kind].holes;
        place = Component::NoPlace;
    }
}

void Lifecycle::RunStarts() {
    while (!m_starts.empty()) {
        Due due;
        due.swap(m_starts);
        const auto order = [](const Ref<Component>& c) { return c ? c->m_creationOrder : 0; };
        std::stable_sort(due.begin(), due.end(),
                         [&](const auto& a, const auto& b) { return order(a) < order(b); });
        for (const Ref<Component>& component : due) {
            if (!component || !component->m_enableRan || component->m_started) continue;
            component->m_started = true;
            ScheduleCallbacks(*component);
            RunCallback(*component, "OnStarted", [&] { component->OnStarted(); });
        }
    }
}

template <typename Call>
void Lifecycle::Run(StepKind kind, Call&& call) {
    StepList& list = m_lists[kind];
    if (list.holes > 0) RemoveHoles(list);
    // Components that are added during this run get their first call in the next one.
    const size_t end = list.places.size();
    for (size_t i = 0; i < end; ++i) {
        Component* component = nullptr;
        try {
            for (; i < end; ++i) {
                // Components are scattered in memory, so prefetch the next ones.
                const char* soon = reinterpret_cast<const char*>(list.places[std::min(i + 12, end - 1)]);
                __builtin_prefetch(soon);
                __builtin_prefetch(soon + 64);
                component = list.places[i];
                if (component) call(*component);
            }
        } catch (const std::exception& error) {
            LogException(DescribeCallback(*component, "frame step"), error);
        } catch (...) {
            LogError("{0}: unknown error", DescribeCallback(*component, "frame step"));
        }
    }
}

void Lifecycle::RunFixedSteps() {
    Run(FixedSteps, [](Component& component) { component.OnFixedStep(); });
}
void Lifecycle::RunFrames() {
    Run(Frames, [](Component& component) { component.OnFrame(); });
}
void Lifecycle::RunAfterFrames() {
    Run(AfterFrames, [](Component& component) { component.OnAfterFrame(); });
}

void Lifecycle::RemoveHoles(StepList& list) {
    const auto kind = static_cast<size_t>(&list - m_lists);
    std::erase(list.places, nullptr);
    for (size_t i = 0; i < list.places.size(); ++i) list.places[i]->m_places[kind] = static_cast<uint32_t>(i);
    list.holes = 0;
}

}  // namespace engine
