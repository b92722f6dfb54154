#pragma once

#include "engine/ui/RectangleTransform.h"

namespace engine::ui {

class Canvas;
class CanvasGroup;
class Clip;
struct CanvasChunk;

BOOST_DEFINE_ENUM_CLASS(Axis, Horizontal, Vertical)

/// Base class of all components that a canvas or a layout deals with. Their object needs a
/// RectangleTransform.
class CanvasPart : public Component {
public:
    enum class Role : uint8_t { Renderer, Group, Clip, Canvas, Fitter, Layout, Other };

    Role GetRole() const { return m_role; }
    /// Returns the rectangle of this object. Throws a logic_error if the object has a plain Transform.
    RectangleTransform& Rectangle() const { return m_rectangle ? *m_rectangle : FindRectangle(); }
    /// Returns the nearest canvas on this object or above it; null if there is none.
    Canvas* GetCanvas() const { return Rectangle().FindCanvas(); }
    /// Returns the canvas that draws this part; for a canvas, the one that it's nested in. Null if the part
    /// isn't shown, or if it's a canvas that isn't nested.
    Canvas* DrawnBy() const { return m_drawnBy; }

    /// Called when the size of this object's rectangle has changed.
    virtual void OnResized() {}
    /// Returns how much space this part wants along one axis; see Layout.h.
    virtual SizeHint MeasureSize(Axis /*axis*/) { return {}; }
    /// Resizes this object's rectangle along one axis if the part is a fitter, or places the children if it's
    /// a layout. Not called for parts with other roles.
    virtual void Arrange(Axis /*axis*/) {}

    BOOST_DESCRIBE_CLASS(CanvasPart, (Component), (), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    explicit CanvasPart(Role role) : m_role(role) {}

private:
    friend class CanvasDrawing;

    RectangleTransform& FindRectangle() const;

    Role m_role;
    /// Whether `m_clip` and `m_group` are up to date.
    bool m_clipAndGroupKnown = false;
    RectangleTransform* m_rectangle = nullptr;
    // The next four fields belong to CanvasDrawing: the canvas and chunk that draw this part, and the nearest
    // clip and group above it.
    Canvas* m_drawnBy = nullptr;
    CanvasChunk* m_chunk = nullptr;
    Clip* m_clip = nullptr;
    CanvasGroup* m_group = nullptr;
};

/// Sets the opacity of its object and everything below it. The opacities of nested groups are multiplied.
class CanvasGroup : public CanvasPart {
public:
    CanvasGroup() : CanvasPart(Role::Group) {}

    float Alpha() const { return alpha; }
    void SetAlpha(float value);

    /// If false, all controls in this group are greyed out and don't react to the user.
    bool Interactable() const { return interactable; }
    void SetInteractable(bool value);
    /// If false, pointers pass through all widgets in this group and reach what lies behind them.
    bool blocksPointers = true;

    BOOST_DESCRIBE_CLASS(CanvasGroup, (CanvasPart), (blocksPointers), (), (alpha, interactable))

private:
    float alpha = 1;
    bool interactable = true;
};

/// Clips everything below its object to the object's rectangle. The rectangle must not be rotated within its
/// canvas.
class Clip : public CanvasPart {
public:
    Clip() : CanvasPart(Role::Clip) {}

    void OnResized() override;

    BOOST_DESCRIBE_CLASS(Clip, (CanvasPart), (), (), ())
};

}  // namespace engine::ui
