#pragma once

#include <cstdint>

#include "engine/scene/Component.h"

namespace engine::ui {

/// The stages in which widgets build their meshes. Both run in each frame, after the layout.
enum class RebuildStage {
    /// Texts and images build their meshes in this stage.
    PreRender,
    /// Widgets that need the finished layout of a text, such as a caret, build their meshes in this stage.
    LatePreRender,
};

/// A component that builds its mesh when RebuildQueue tells it to.
class CanvasElement {
public:
    virtual ~CanvasElement() = default;
    /// Called once for each stage, in the next rebuild after RebuildQueue::Register(). Build the mesh in one
    /// of the stages, and ignore the other.
    virtual void Rebuild(RebuildStage stage) = 0;

private:
    friend class RebuildQueue;
    static constexpr uint32_t None = UINT32_MAX;
    /// `m_waitingIndex`: index in the list of elements that wait for the next rebuild. `m_runningIndex`:
    /// index in the list of the current rebuild. `None` if the element isn't in that list.
    uint32_t m_waitingIndex = None, m_runningIndex = None;
};

/// The queue of widgets that must build their meshes again. Registering a widget twice has no effect. A
/// widget that is registered during a rebuild waits for the next one, so widgets that change all the time
/// cause no endless loop.
class RebuildQueue {
public:
    template <typename T>
    static void Register(T* element) {
        if (element->m_waitingIndex == CanvasElement::None) Add(*element, Ref<T>(element));
    }
    static void Unregister(CanvasElement& element);

    static void Run();
    /// Returns whether the queue is empty.
    static bool Empty();

private:
    static void Add(CanvasElement& element, Ref<CanvasElement> entry);
};

}  // namespace engine::ui
