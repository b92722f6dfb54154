#pragma once

#include <cstdint>

#include "engine/scene/Component.h"

namespace engine::ui {

/// The stages in which what is shown is made anew, once a frame after the layout.
enum class RebuildStage {
    /// Texts and images.
    PreRender,
    /// What looks at texts that are already laid out, such as a caret.
    LatePreRender,
};

/// A component that has something to draw anew.
class CanvasElement {
public:
    virtual ~CanvasElement() = default;
    /// Called for every stage of the rebuild that it is registered for.
    virtual void Rebuild(RebuildStage stage) = 0;

private:
    friend class CanvasRebuild;
    static constexpr uint32_t None = UINT32_MAX;
    /// Its places among those that wait and among those that are being drawn.
    uint32_t m_waits = None, m_runs = None;
};

/// Who wants to be drawn anew. Registering twice counts once, and registering from within a rebuild counts
/// for the next frame, so that something that changes every frame is no endless loop.
class CanvasRebuild {
public:
    template <typename T>
    static void Register(T* element) {
        if (element->m_waits == CanvasElement::None) Add(*element, Ref<T>(element));
    }
    static void Unregister(CanvasElement& element);

    static void Run();
    /// True while nobody waits.
    static bool Idle();

private:
    static void Add(CanvasElement& element, Ref<CanvasElement> entry);
};

}  // namespace engine::ui
