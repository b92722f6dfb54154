#pragma once

#include <boost/container/small_vector.hpp>
#include <vector>

#include "engine/base/Log.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// Runs the components' callbacks in their order, and frees what was destroyed. The engine's own; everybody
/// else goes through SceneObject and Component.
///
/// A component's way: built, created (once, at the first moment its object is active), enabled and disabled
/// as often as need be, started before its first frame step, destroyed. Every callback may change the
/// hierarchy under the walk that runs it, so walks go over a list of references made beforehand and ask each
/// one again whether its step is still due.
class Lifecycle {
public:
    ~Lifecycle();

    /// The branches have just become active, or were just built in an active place.
    void Activate(const std::vector<SceneObject*>& tops);
    void Deactivate(SceneObject& top);
    void Added(Component& component);
    void Enable(Component& component);
    void Disable(Component& component);
    void Destroy(SceneObject& object);
    void Destroy(Component& component);

    void RunStarts();
    void RunFixedSteps();
    void RunFrames();
    void RunAfterFrames();
    /// Gives back the memory of what was destroyed until now.
    void FreeDestroyed();

    /// Tells the object's components that implement the interface.
    template <typename Interface, typename... Args>
    static void Tell(SceneObject& object, void (Interface::*event)(Args...),
                     std::type_identity_t<Args>... args) {
        if (!object.m_hasListeners) return;
        // A listener may add or remove others.
        boost::container::small_vector<Ref<Component>, 8> components(object.m_components.begin(),
                                                                     object.m_components.end());
        for (const Ref<Component>& component : components) {
            auto* listener =
                component && component->m_enableRan ? dynamic_cast<Interface*>(component.Get()) : nullptr;
            if (listener) Guarded(component->Type().Name(), [&] { (listener->*event)(args...); });
        }
    }
    /// None when the children are a scene's own.
    static void TellChildrenChanged(SceneObject* parent) {
        if (parent) Tell(*parent, &HierarchyListener::OnChildrenChanged);
    }
    static void NoteListener(SceneObject& object);
    /// Also those of the objects below.
    static void TellBranch(SceneObject& object, void (HierarchyListener::*event)());

private:
    using Due = std::vector<Ref<Component>>;
    enum StepKind { Frames, FixedSteps, AfterFrames, StepKinds };

    /// Components in the order in which they joined. A leaver's place stays empty until the next run.
    struct StepList {
        std::vector<Component*> places;
        size_t holes = 0;
    };

    static void MarkActive(SceneObject& object, Due& due);
    static void MarkInactive(SceneObject& object, Due& due);
    static void CollectAll(SceneObject& object, Due& due);
    static void MarkDying(SceneObject& object);
    void Create(Component& component);
    void JoinSteps(Component& component);
    void LeaveSteps(Component& component);
    void RunDestroyed(const Due& due);
    void Retire(SceneObject& object);
    void Retire(Component& component);
    template <typename Call>
    void Run(StepKind kind, Call&& call);
    void Close(StepList& list);

    StepList m_lists[StepKinds];
    Due m_starts;
    uint32_t m_created = 0;
    std::vector<Component*> m_deadComponents;
    std::vector<SceneObject*> m_deadObjects;
};

}  // namespace engine
