#include "engine/scene/Lifecycle.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/scene/SceneTree.h"

namespace engine {

namespace {

/// The flag of each CallbackKind in ComponentType::Callbacks.
constexpr uint32_t CallbackFlags[] = {1, 2, 4};

std::string DescribeCallback(const Component& component, const char* callback) {
    return Format("{0}.{1} on \"{2}\"", component.Type().Name(), callback, component.Owner().Name());
}

/// Whether a component that implements a Listener interface has ever been created. If not, NotifyBranch()
/// needn't search the hierarchy.
bool g_wasListenerCreated = false;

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
    DueComponents due;
    for (SceneObject* top : tops) MarkActive(*top, due);

    // Run all OnCreated() callbacks before the first OnEnabled(). Each callback may deactivate or destroy the
    // objects that come after it.
    for (const Ref<Component>& component : due) {
        if (component && component->Owner().ActiveInHierarchy()) Create(*component);
    }
    for (const Ref<Component>& component : due) {
        if (component) Enable(*component);
    }
}

/// Marks the object, and those below it, as active in the hierarchy. Adds their components to `due`, so that
/// the caller can create and enable them.
void Lifecycle::MarkActive(SceneObject& object, DueComponents& due) {
    if (!object.m_active || object.m_dying) return;
    object.m_activeInHierarchy = true;
    due.insert(due.end(), object.m_components.begin(), object.m_components.end());
    object.m_transform->m_children.Each([&](Transform& child) { MarkActive(child.Owner(), due); });
}

void Lifecycle::OnAdded(Component& component) {
    if (!component.Owner().ActiveInHierarchy()) return;
    const Ref<Component> added = &component;
    Create(component);
    // OnCreated() may have destroyed the component.
    if (added) Enable(component);
}

void Lifecycle::Create(Component& component) {
    const bool wasCreatedBefore = component.m_stage != Component::Stage::Built;
    if (wasCreatedBefore) return;

    const Ref<Component> created = &component;
    component.m_stage = Component::Stage::Creating;
    ++m_createdCount;
    component.m_creationOrder = m_createdCount;
    // The engine's own components override OnPrepare(), and leave OnCreated() to their subclasses.
    RunCallback(component, "OnPrepare", [&] { component.OnPrepare(); });
    RunCallback(component, "OnCreated", [&] { component.OnCreated(); });

    // The callbacks may have destroyed the component.
    const bool stillExists = created && component.m_stage == Component::Stage::Creating;
    if (stillExists) component.m_stage = Component::Stage::Created;
}

void Lifecycle::Enable(Component& component) {
    // While OnCreated() is still running, do nothing: its caller enables the component afterwards.
    const bool isDue = component.m_stage == Component::Stage::Created && component.m_enabled &&
                       !component.m_isEffectivelyEnabled && component.Owner().ActiveInHierarchy();
    if (!isDue) return;

    component.m_isEffectivelyEnabled = true;
    ScheduleCallbacks(component);
    // The engine's own components override OnJoin(), and leave OnEnabled() to their subclasses.
    RunCallback(component, "OnJoin", [&] { component.OnJoin(); });
    RunCallback(component, "OnEnabled", [&] { component.OnEnabled(); });
}

// --- Becoming inactive

void Lifecycle::Deactivate(SceneObject& top) {
    DueComponents due;
    MarkInactive(top, due);

    // A callback may activate an object again. Its components then stay enabled and keep their tasks.
    for (const Ref<Component>& component : due) {
        if (component && !component->Owner().ActiveInHierarchy()) Disable(*component);
    }
    // Disable() doesn't stop tasks: disabled components keep theirs while the object is active.
    for (const Ref<Component>& component : due) {
        if (component && !component->Owner().ActiveInHierarchy()) component->StopAllTasks();
    }
}

/// Marks the object, and those below it, as inactive in the hierarchy. Adds their components to `due`, so
/// that the caller can disable them.
void Lifecycle::MarkInactive(SceneObject& object, DueComponents& due) {
    if (!object.m_activeInHierarchy) return;
    object.m_activeInHierarchy = false;
    due.insert(due.end(), object.m_components.begin(), object.m_components.end());
    object.m_transform->m_children.Each([&](Transform& child) { MarkInactive(child.Owner(), due); });
}

void Lifecycle::Disable(Component& component) {
    if (!component.m_isEffectivelyEnabled) return;
    component.m_isEffectivelyEnabled = false;
    UnscheduleCallbacks(component);
    // The engine's own components override OnLeave(), and leave OnDisabled() to their subclasses.
    RunCallback(component, "OnDisabled", [&] { component.OnDisabled(); });
    RunCallback(component, "OnLeave", [&] { component.OnLeave(); });
}

// --- Destruction

void Lifecycle::Destroy(SceneObject& object) {
    if (object.m_dying) return;
    MarkDying(object);
    Deactivate(object);

    // A callback may add components, or objects below `object`, so repeat until all are destroyed.
    DueComponents remaining;
    CollectComponents(object, remaining);
    while (!remaining.empty()) {
        RunOnDestroyed(remaining);
        remaining.clear();
        CollectComponents(object, remaining);
    }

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

/// Adds to `due` all components of the object, and of those below it, that haven't had their last callbacks.
void Lifecycle::CollectComponents(SceneObject& object, DueComponents& due) {
    for (Component* component : object.m_components) {
        if (component->m_stage != Component::Stage::Destroyed) due.push_back(component);
    }
    object.m_transform->m_children.Each([&](Transform& child) { CollectComponents(child.Owner(), due); });
}

/// Runs the last callbacks of these components, and stops their tasks.
void Lifecycle::RunOnDestroyed(const DueComponents& due) {
    for (const Ref<Component>& component : due) {
        if (component) Disable(*component);
        // OnDisabled() may have destroyed the component.
        const bool isDestroyed = !component || component->m_stage == Component::Stage::Destroyed;
        if (isDestroyed) continue;

        component->StopAllTasks();
        const bool wasCreated = component->m_stage != Component::Stage::Built;
        component->m_stage = Component::Stage::Destroyed;
        if (wasCreated) RunCallback(*component, "OnDestroyed", [&] { component->OnDestroyed(); });
    }
}

void Lifecycle::QueueForDeletion(SceneObject& object) {
    // MarkDying() has missed objects that a callback added during the destruction, so mark them here.
    object.m_dying = true;
    object.m_scene = nullptr;
    object.m_activeInHierarchy = false;
    for (Component* component : object.m_components) QueueForDeletion(*component);
    object.m_transform->m_children.Each([&](Transform& child) { QueueForDeletion(child.Owner()); });
    object.InvalidateRefs();
    m_objectsToFree.push_back(&object);
}

void Lifecycle::QueueForDeletion(Component& component) {
    component.InvalidateRefs();
    m_componentsToFree.push_back(&component);
}

void Lifecycle::Destroy(Component& component) {
    // The destruction of an object also destroys its components.
    const bool isBeingDestroyed =
        component.m_stage == Component::Stage::Destroyed || component.Owner().m_dying;
    if (isBeingDestroyed) return;

    const bool isTransform = &component == component.Owner().m_transform;
    if (isTransform) {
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
    while (!m_componentsToFree.empty() || !m_objectsToFree.empty()) {
        const std::vector<Component*> components = std::exchange(m_componentsToFree, {});
        const std::vector<SceneObject*> objects = std::exchange(m_objectsToFree, {});
        for (Component* component : components) delete component;
        for (SceneObject* object : objects) delete object;
    }
}

// --- Listeners

void Lifecycle::SetHasListeners(SceneObject& object) {
    object.m_hasListeners = true;
    g_wasListenerCreated = true;
}

void Lifecycle::NotifyBranch(SceneObject& object, void (HierarchyListener::*event)()) {
    if (!g_wasListenerCreated) return;  // saves the search below

    // Listeners may change the hierarchy, so find all objects before the first call.
    std::vector<Ref<SceneObject>> objects;
    object.Walk(/*withInactive=*/false, [&](SceneObject& below) {
        if (below.m_hasListeners) objects.emplace_back(&below);
    });
    for (const Ref<SceneObject>& below : objects) {
        if (below) NotifyListeners(*below, event);
    }
}

// --- Start and frame callbacks

/// Adds an enabled component to the lists of the callbacks that it overrides. Before its start, the component
/// only waits for OnStarted(); RunStarts() then calls this function again.
void Lifecycle::ScheduleCallbacks(Component& component) {
    const uint32_t callbacks = component.m_type->m_callbacks;
    if (!component.m_started) {
        // All flags except `Listens` stand for start and frame callbacks.
        const bool hasStartOrFrameCallbacks = (callbacks & ~ComponentType::Listens) != 0;
        if (hasStartOrFrameCallbacks) m_waitingForStart.push_back(&component);
        return;
    }

    for (int kind = 0; kind < CallbackKinds; ++kind) {
        const bool overridesCallback = (callbacks & CallbackFlags[kind]) != 0;
        if (!overridesCallback) continue;
        std::vector<Component*>& components = m_callbackLists[kind].components;
        component.m_callbackIndices[kind] = static_cast<uint32_t>(components.size());
        components.push_back(&component);
    }
}

/// Removes the component from the lists of frame callbacks. Leaves holes there, because RunFrameCallbacks()
/// may be going through them. RunStarts() skips disabled components by itself.
void Lifecycle::UnscheduleCallbacks(Component& component) {
    for (int kind = 0; kind < CallbackKinds; ++kind) {
        uint32_t& index = component.m_callbackIndices[kind];
        if (index == Component::NotListed) continue;
        m_callbackLists[kind].components[index] = nullptr;
        ++m_callbackLists[kind].holes;
        index = Component::NotListed;
    }
}

/// Sorts the components by the order in which they were created, which is also the order of their OnStarted()
/// callbacks. References to destroyed components come first.
void Lifecycle::SortByCreation(DueComponents& components) {
    const auto orderOf = [](const Ref<Component>& component) {
        return component ? component->m_creationOrder : 0;
    };
    std::stable_sort(components.begin(), components.end(),
                     [&](const auto& a, const auto& b) { return orderOf(a) < orderOf(b); });
}

void Lifecycle::RunStarts() {
    // OnStarted() may enable more components. These start in the same frame, after the others.
    while (!m_waitingForStart.empty()) {
        DueComponents due;
        due.swap(m_waitingForStart);
        SortByCreation(due);
        for (const Ref<Component>& component : due) {
            // A component that was disabled and enabled again is listed twice.
            const bool isDue = component && component->m_isEffectivelyEnabled && !component->m_started;
            if (!isDue) continue;

            component->m_started = true;
            // From now on, the component gets its frame callbacks.
            ScheduleCallbacks(*component);
            RunCallback(*component, "OnStarted", [&] { component->OnStarted(); });
        }
    }
}

/// Calls `call` for all components that override this kind of frame callback.
template <typename Call>
void Lifecycle::RunFrameCallbacks(CallbackKind kind, Call&& call) {
    constexpr size_t PrefetchDistance = 12;
    constexpr size_t CacheLine = 64;

    CallbackList& list = m_callbackLists[kind];
    if (list.holes > 0) RemoveHoles(kind);

    // Components that are added during this run get their first call in the next one.
    const size_t end = list.components.size();
    // The inner loop makes the calls. If one throws, the outer loop continues with the next component.
    for (size_t i = 0; i < end; ++i) {
        Component* component = nullptr;
        try {
            for (; i < end; ++i) {
                // Components are scattered in memory, so prefetch the next ones.
                const Component* later = list.components[std::min(i + PrefetchDistance, end - 1)];
                const char* address = reinterpret_cast<const char*>(later);
                __builtin_prefetch(address);
                __builtin_prefetch(address + CacheLine);

                component = list.components[i];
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
    RunFrameCallbacks(FixedSteps, [](Component& component) { component.OnFixedStep(); });
}
void Lifecycle::RunFrames() {
    RunFrameCallbacks(Frames, [](Component& component) { component.OnFrame(); });
}
void Lifecycle::RunAfterFrames() {
    RunFrameCallbacks(AfterFrames, [](Component& component) { component.OnAfterFrame(); });
}

void Lifecycle::RemoveHoles(CallbackKind kind) {
    CallbackList& list = m_callbackLists[kind];
    std::erase(list.components, nullptr);
    for (size_t i = 0; i < list.components.size(); ++i)
        list.components[i]->m_callbackIndices[kind] = static_cast<uint32_t>(i);
    list.holes = 0;
}

}  // namespace engine
