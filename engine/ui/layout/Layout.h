#pragma once

#include "engine/ui/CanvasPart.h"

namespace engine::ui {

/// Calculates sizes and positions that depend on the content of rectangles.
///
/// Each part of a canvas says how much space it wants (CanvasPart::MeasureSize). Fitters and layout groups
/// use this to set sizes and positions, from parents to children. All widths come first, then all heights,
/// since the height of a text depends on its width.
///
/// This happens once per frame, only for rectangles that have changed and for those that depend on them. Use
/// RebuildNow() if you need the result immediately.
class Layout {
public:
    /// Schedules a new layout of this rectangle, and of the layout group above if that's affected. Call this
    /// when something has changed that may affect a layout. Does nothing if neither this object nor its
    /// parent has a layout.
    static void Invalidate(RectangleTransform& rectangle);
    /// Schedules a new layout of a rectangle whose size has changed. If a layout is running, the rectangle is
    /// still included in it.
    static void OnResized(RectangleTransform& rectangle);
    /// Immediately lays out this rectangle and everything below it.
    static void RebuildNow(RectangleTransform& rectangle);
    /// Returns how much space an object wants: the largest size hint of its parts, unless a LayoutElement
    /// overrides it. No value is negative.
    static SizeHint MeasureSize(const RectangleTransform& rectangle, Axis axis);

    /// Lays out everything that has changed. Called once per frame.
    static void Run();
    /// Returns how often a rectangle has been laid out so far, counting its width and its height separately.
    /// For tests and benchmarks.
    static uint64_t ArrangeCount();
};

/// Overrides the size hints of the other parts on its object. Values of -1 don't override anything.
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
    /// Whether the layout group above ignores this object. The object then gets neither a position nor space.
    bool IgnoresLayout() const { return ignoreLayout; }
    void SetIgnoreLayout(bool ignore);
    /// Returns whether a LayoutElement on this rectangle has IgnoresLayout() set.
    static bool IsIgnored(const RectangleTransform& rectangle);

    SizeHint MeasureSize(Axis axis) override;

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
        if (ActiveAndEnabled()) Layout::Invalidate(Rectangle());
    }
    void InvalidateGroup();

    float minWidth = -1, minHeight = -1, preferredWidth = -1, preferredHeight = -1;
    float flexibleWidth = -1, flexibleHeight = -1;
    bool ignoreLayout = false;
};

BOOST_DEFINE_ENUM_CLASS(FitMode, Free, Min, Preferred)

/// Resizes its own rectangle to the size that its content wants.
class SizeFitter : public CanvasPart {
public:
    SizeFitter() : CanvasPart(Role::Fitter) {}

    FitMode horizontal = FitMode::Free, vertical = FitMode::Free;

    /// Immediately lays out this object and everything below it.
    void RebuildNow() { Layout::RebuildNow(Rectangle()); }
    void Arrange(Axis axis) override;
    void OnResized() override { Layout::OnResized(Rectangle()); }

    BOOST_DESCRIBE_CLASS(SizeFitter, (CanvasPart), (horizontal, vertical), (), ())
};

}  // namespace engine::ui
