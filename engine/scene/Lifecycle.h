#pragma once

#include <vector>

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
