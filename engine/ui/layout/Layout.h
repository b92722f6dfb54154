#pragma once

#include "engine/ui/CanvasPart.h"

namespace engine::ui {

/// Sizes and places of rectangles that follow from what they hold.
///
/// Parts say how much room they want (CanvasPart::Wish), fitters and groups act on it: widths first, from the
/// top down, then heights, since a text's height follows from its width. It happens once a frame for what
/// changed and for those whom that concerns, or at once with RebuildNow().
class Layout {
public:
    /// Something that a layout depends on has changed on this object. Nothing happens where no layout is.
    static void Mark(RectangleTransform& rectangle);
    /// A rectangle with a layout got another size.
    static void Resized(RectangleTransform& rectangle);
    /// Lays out this rectangle and all below it inside the call.
    static void RebuildNow(RectangleTransform& rectangle);
    /// What all parts of an object together want; never negative.
    static SizeWish WishOf(const RectangleTransform& rectangle, Axis axis);

    /// Once a frame.
    static void Run();
    /// How often any rectangle was laid out; for those who promise not to.
    static uint64_t RunCount();
};

/// Overrules what the other parts of its object want; -1 leaves it to them.
class LayoutElement : public CanvasPart {
public:
    LayoutElement() : CanvasPart(Role::Other) {}

    float MinWidth() const { return minWidth; }
    void SetMinWidth(float width) { Change(minWidth, width); }
    float MinHeight() const { return minHeight; }
    void SetMinHeight(float height) { Change(minHeight, height); }
    float PreferredWidth() const { return preferredWidth; }
    void SetPreferredWidth(float width) { Change(preferredWidth, width); }
    float PreferredHeight() const { return preferredHeight; }
    void SetPreferredHeight(float height) { Change(preferredHeight, height); }
    /// The group above neither places this object nor counts it.
    bool IgnoreLayout() const { return ignoreLayout; }
    void SetIgnoreLayout(bool ignore);
    /// Whether an element on this rectangle says so.
    static bool Ignored(const RectangleTransform& rectangle);

    SizeWish Wish(Axis axis) override;

    BOOST_DESCRIBE_CLASS(LayoutElement, (CanvasPart), (), (),
                         (minWidth, minHeight, preferredWidth, preferredHeight, flexibleWidth, flexibleHeight,
                          ignoreLayout))

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    template <typename T>
    void Change(T& field, T value) {
        if (field == value) return;
        field = value;
        if (ActiveAndEnabled()) Layout::Mark(Rectangle());
    }
    void MarkGroup();

    float minWidth = -1, minHeight = -1, preferredWidth = -1, preferredHeight = -1;
    float flexibleWidth = -1, flexibleHeight = -1;
    bool ignoreLayout = false;
};

BOOST_DEFINE_ENUM_CLASS(FitMode, Free, Min, Preferred)

/// Makes its own rectangle as large as its content wants.
class SizeFitter : public CanvasPart {
public:
    SizeFitter() : CanvasPart(Role::Fitter) {}

    FitMode horizontal = FitMode::Free, vertical = FitMode::Free;

    /// Lays out this object and all below it inside the call.
    void RebuildNow() { Layout::RebuildNow(Rectangle()); }
    void Arrange(Axis axis) override;
    void OnResized() override { Layout::Resized(Rectangle()); }

    BOOST_DESCRIBE_CLASS(SizeFitter, (CanvasPart), (horizontal, vertical), (), ())
};

}  // namespace engine::ui
