#pragma once

#include <boost/container/small_vector.hpp>
#include <vector>

#include "engine/base/Log.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// Runs the components' callbacks in the right order, and frees destroyed objects and components. Only for
/// the engine itself; other code uses SceneObject and Component.
///
/// The life of a component: it is built; created once, when its object is active for the first time; enabled
/// and disabled any number of times; started once, before its first frame callback; and destroyed.
///
/// Every callback may change the hierarchy. So code that goes through the hierarchy first makes a list of
/// references, and checks before each call whether the callback is still due.
class Lifecycle {
public:
    ~Lifecycle();

    /// Marks the objects `tops` and those below them as active in the hierarchy, and runs their creation and
    /// enable callbacks. Skips objects that are switched off, with everything below them. Called when an
    /// object has been activated, or added to an active part of the hierarchy.
    void Activate(const std::vector<SceneObject*>& tops);
    void Deactivate(SceneObject& top);
    void OnAdded(Component& component);
    void Enable(Component& component);
    void Disable(Component& component);
    void Destroy(SceneObject& object);
    void Destroy(Component& component);

    void RunStarts();
    void RunFixedSteps();
    void RunFrames();
    void RunAfterFrames();
    /// Frees the memory of all objects and components that were destroyed until now.
    void FreeDestroyed();

    /// Calls `event` on all enabled components of the object that implement `Interface`.
    template <typename Interface, typename... Args>
    static void NotifyListeners(SceneObject& object, void (Interface::*event)(Args...),
                                std::type_identity_t<Args>... args) {
        if (!object.m_hasListeners) return;
        // Use a copy of the list, since a listener may add or remove components.
        boost::container::small_vector<Ref<Component>, 8> components(object.m_components.begin(),
                                                                     object.m_components.end());
        for (const Ref<Component>& component : components) {
            const bool isEnabled = component && component->m_isEffectivelyEnabled;
            if (!isEnabled) continue;
            auto* listener = dynamic_cast<Interface*>(component.Get());
            if (listener) CatchAndLog(component->Type().Name(), [&] { (listener->*event)(args...); });
        }
    }
    /// Notifies the listeners on `parent` that its children have changed. Does nothing if `parent` is null,
    /// which stands for the root of a scene.
    static void NotifyChildrenChanged(SceneObject* parent) {
        if (parent) NotifyListeners(*parent, &HierarchyListener::OnChildrenChanged);
    }
    static void SetHasListeners(SceneObject& object);
    /// Calls `event` on the listeners of the object and of all active objects below it.
    static void NotifyBranch(SceneObject& object, void (HierarchyListener::*event)());

private:
    /// Components whose callbacks are due. A Ref becomes null if an earlier callback destroys its component.
    using DueComponents = std::vector<Ref<Component>>;
    enum CallbackKind { Frames, FixedSteps, AfterFrames, CallbackKinds };

    /// Components that override the same frame callback, such as OnFrame(), in the order in which they were
    /// added. A removed component leaves a hole, which is a null in `components`, until the next run of these
    /// callbacks.
    struct CallbackList {
        std::vector<Component*> components;
        size_t holes = 0;
    };

    static void MarkActive(SceneObject& object, DueComponents& due);
    static void MarkInactive(SceneObject& object, DueComponents& due);
    static void CollectComponents(SceneObject& object, DueComponents& due);
    static void MarkDying(SceneObject& object);
    void Create(Component& component);
    void ScheduleCallbacks(Component& component);
    void UnscheduleCallbacks(Component& component);
    void RunOnDestroyed(const DueComponents& due);
    void QueueForDeletion(SceneObject& object);
    void QueueForDeletion(Component& component);
    static void SortByCreation(DueComponents& components);
    template <typename Call>
    void RunFrameCallbacks(CallbackKind kind, Call&& call);
    void RemoveHoles(CallbackKind kind);

    CallbackList m_callbackLists[CallbackKinds];
    /// Enabled components that wait for their OnStarted().
    DueComponents m_waitingForStart;
    /// Number of components that have been created so far.
    uint32_t m_createdCount = 0;
    std::vector<Component*> m_componentsToFree;
    std::vector<SceneObject*> m_objectsToFree;
};

}  // namespace engine
