#pragma once

#include <optional>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace engine {

namespace ui {
class Canvas;
class CanvasPart;

/// How much room something on a canvas wants along one axis; -1 where it doesn't care.
struct SizeWish {
    float min = -1, preferred = -1;
    /// Its share of what is left over.
    float flexible = -1;

    bool operator==(const SizeWish&) const = default;
};
}  // namespace ui

/// The place of an object on a canvas: a rectangle that hangs on its parent's.
///
/// The anchors are a rectangle within the parent's, in parts of it (0, 0 lower left, 1, 1 upper right). The
/// own rectangle is larger than that by SizeDelta(), and its pivot lies at AnchoredPosition() from the same
/// point of the anchors. With both anchors in one point the size is fixed; with anchors apart it follows the
/// parent. All of it is true at once: a change can be read back, here and below, in the next statement.
///
/// In scene data an object's "position" is the anchored position.
class RectangleTransform : public Transform {
public:
    /// None for an object with a plain transform.
    static RectangleTransform* Of(const SceneObject& object);

    Vector2 AnchorMin() const { return anchorMin; }
    Vector2 AnchorMax() const { return anchorMax; }
    /// Anchored position and size delta stay as they are, so the rectangle follows the anchors.
    void SetAnchors(Vector2 min, Vector2 max);
    void SetAnchorMin(Vector2 min) { SetAnchors(min, anchorMax); }
    void SetAnchorMax(Vector2 max) { SetAnchors(anchorMin, max); }
    /// From 0 to 1 on each axis: the point that stands where the transform is, and about which it turns.
    Vector2 Pivot() const { return pivot; }
    void SetPivot(Vector2 point);

    Vector2 AnchoredPosition() const;
    void SetAnchoredPosition(Vector2 position);
    /// With the local z.
    Vector3 AnchoredPosition3D() const;
    void SetAnchoredPosition3D(Vector3 position);
    Vector2 SizeDelta() const { return sizeDelta; }
    void SetSizeDelta(Vector2 delta);

    /// Counts from the pivot.
    Rectangle Rect() const;
    Vector2 Size() const;
    /// Whatever the anchors are.
    void SetSize(Vector2 size);
    void SetWidth(float width) { SetSize({width, Size().y}); }
    void SetHeight(float height) { SetSize({Size().x, height}); }

    enum class Edge { Left, Right, Top, Bottom };
    /// Hangs it on one edge of the parent, `inset` away from it and `size` long.
    void SetInset(Edge edge, float inset, float size);

    /// Lower left, upper left, upper right, lower right in the world.
    void Corners(Vector3 (&corners)[4]) const;

    // --- For the toolkit

    /// What a canvas or a layout has to know of on this object.
    const std::vector<ui::CanvasPart*>& Parts() const { return m_parts; }
    void Join(ui::CanvasPart& part);
    void Leave(ui::CanvasPart& part);
    /// The canvas that draws what is on this object: the nearest on it or above; none outside of one.
    ui::Canvas* FindCanvas() const;
    /// Takes the place that it has by the parent's rectangle as it is now.
    void Resolve() const;
    /// Those that moved within their parents since the canvases last looked.
    static std::vector<Ref<RectangleTransform>>& Shifted();
    struct Notes {
        /// It is on the list of those that moved, or of those whose layout has to be looked at.
        bool moved = false, marked = false;
        /// The last run of the layout that it took part in.
        uint32_t pass = 0;
        /// By axis: what the group above went by when it placed this one.
        ui::SizeWish wish[2];
    } notes;

    BOOST_DESCRIBE_CLASS(RectangleTransform, (Transform), (), (),
                         (anchorMin, anchorMax, pivot, sizeDelta, placed, anchored, resting, parentOrigin,
                          parentSize))

protected:
    void OnPrepare() override { Resolve(); }
    void OnJoin() override;
    void OnLeave() override;
    friend class ComponentType;
    RectangleTransform() { Watch(); }
    void OnPlaced() override;
    void OnMoved() override;

private:
    Vector2 SizeIn(Vector2 parent) const { return (anchorMax - anchorMin) * parent + sizeDelta; }
    Vector2 Reference() const;
    RectangleTransform* ParentRectangle() const;
    void Put(Vector2 position);
    void Hang(Vector2 min, Vector2 max, Vector2 position, Vector2 delta);
    void Resized();

    // Named as scene data names them. The last five make a copy stand exactly as its source does.
    Vector2 anchorMin{0.5f, 0.5f}, anchorMax{0.5f, 0.5f}, pivot{0.5f, 0.5f}, sizeDelta{100, 100};
    bool placed = false;
    Vector2 anchored;
    /// The local position that belongs to `anchored`; another one means that the transform was moved since.
    Vector2 resting;
    Vector2 parentOrigin, parentSize;

    std::vector<ui::CanvasPart*> m_parts;
    /// Whose layout counts on this one, until it hears that it went elsewhere.
    Ref<RectangleTransform> m_holder;
};

}  // namespace engine
