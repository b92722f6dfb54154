#pragma once

#include "engine/ui/RectangleTransform.h"

namespace engine::ui {

class Canvas;

BOOST_DEFINE_ENUM_CLASS(Axis, Horizontal, Vertical)

/// How much room a part wants along one axis; -1 where it doesn't care.
struct SizeWish {
    float min = -1, preferred = -1;
    /// Its share of what is left over.
    float flexible = -1;
};

/// The base of components that a canvas or a layout looks at. Needs an object with a RectangleTransform.
///
/// A class that overrides OnEnabled or OnDisabled calls these too.
class CanvasPart : public Component {
public:
    enum class Role : uint8_t { Renderer, Group, Clip, Canvas, Fitter, Layout, Other };

    Role GetRole() const { return m_role; }
    /// Throws a logic_error on an object that has a plain transform.
    RectangleTransform& Rectangle() const { return m_rectangle ? *m_rectangle : FindRectangle(); }
    /// The topmost canvas above; none outside of one.
    Canvas* GetCanvas() const { return Rectangle().FindCanvas(); }

    /// The own rectangle got another size.
    virtual void OnResized() {}
    /// What a layout gives this object; see Layout.h.
    virtual SizeWish Wish(Axis /*axis*/) { return {}; }
    /// Fits the own rectangle, or places the children. Only asked of fitters and layouts.
    virtual void Arrange(Axis /*axis*/) {}

    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(CanvasPart, (Component), (), (), ())

protected:
    explicit CanvasPart(Role role) : m_role(role) {}

private:
    RectangleTransform& FindRectangle() const;

    Role m_role;
    RectangleTransform* m_rectangle = nullptr;
};

/// Shows or hides all below it together. Groups within groups multiply.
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
