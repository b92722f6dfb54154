#pragma once

#include "engine/ui/RectangleTransform.h"

namespace engine::ui {

class Canvas;
class CanvasGroup;
class Clip;
struct CanvasChunk;

BOOST_DEFINE_ENUM_CLASS(Axis, Horizontal, Vertical)

/// The base of components that a canvas or a layout looks at. Needs an object with a RectangleTransform.
class CanvasPart : public Component {
public:
    enum class Role : uint8_t { Renderer, Group, Clip, Canvas, Fitter, Layout, Other };

    Role GetRole() const { return m_role; }
    /// Throws a logic_error on an object that has a plain transform.
    RectangleTransform& Rectangle() const { return m_rectangle ? *m_rectangle : FindRectangle(); }
    /// The canvas that this object belongs to: the nearest on it or above; none outside of one.
    Canvas* GetCanvas() const { return Rectangle().FindCanvas(); }
    /// The canvas that has it among what it draws; none for what isn't shown, and for a canvas that stands
    /// alone.
    Canvas* DrawnBy() const { return m_canvas; }

    /// The own rectangle got another size.
    virtual void OnResized() {}
    /// What a layout gives this object; see Layout.h.
    virtual SizeWish Wish(Axis /*axis*/) { return {}; }
    /// Fits the own rectangle, or places the children. Only asked of fitters and layouts.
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
    bool m_aboveKnown = false;
    RectangleTransform* m_rectangle = nullptr;
    // Notes of the canvas that draws it: where it stands there, and what lies above it.
    Canvas* m_canvas = nullptr;
    CanvasChunk* m_chunk = nullptr;
    Clip* m_clip = nullptr;
    CanvasGroup* m_group = nullptr;
};

/// Shows or hides its object and all below it together. Groups within groups multiply.
class CanvasGroup : public CanvasPart {
public:
    CanvasGroup() : CanvasPart(Role::Group) {}

    float Alpha() const { return alpha; }
    void SetAlpha(float value);

    /// False greys out every control below and keeps it from acting.
    bool Interactable() const { return interactable; }
    void SetInteractable(bool value);
    /// False lets pointers pass through to what lies behind.
    bool blocksPointers = true;

    BOOST_DESCRIBE_CLASS(CanvasGroup, (CanvasPart), (blocksPointers), (), (alpha, interactable))

private:
    float alpha = 1;
    bool interactable = true;
};

/// Cuts off what its children draw outside of its rectangle. For rectangles that aren't turned within their
/// canvas.
class Clip : public CanvasPart {
public:
    Clip() : CanvasPart(Role::Clip) {}

    void OnResized() override;

    BOOST_DESCRIBE_CLASS(Clip, (CanvasPart), (), (), ())
};

}  // namespace engine::ui
