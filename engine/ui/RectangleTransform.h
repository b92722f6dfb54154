#pragma once

#include <optional>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace engine {

namespace ui {
class Canvas;
class CanvasPart;

/// The space that a widget wants along one axis. -1 means that it has no preference.
struct SizeHint {
    float min = -1, preferred = -1;
    /// Share of the remaining space, relative to the shares of its siblings.
    float flexible = -1;

    bool operator==(const SizeHint&) const = default;
};
}  // namespace ui

/// The transform of an object on a canvas: a rectangle that depends on the rectangle of its parent.
///
/// The two anchors define a rectangle within the parent's, from (0, 0) at the lower left to (1, 1) at the
/// upper right. The object's own rectangle is the anchors' rectangle, enlarged by SizeDelta() around the
/// pivot and moved by AnchoredPosition(). If the anchors are equal, the size is fixed; otherwise, it changes
/// with the parent's size.
///
/// All changes take effect immediately: the next statement can read the new position and size, also those of
/// the objects below.
///
/// In scene data, "position" is the anchored position.
class RectangleTransform : public Transform {
public:
    /// Returns the object's RectangleTransform; null if it has a plain Transform.
    static RectangleTransform* Of(const SceneObject& object);

    Vector2 AnchorMin() const { return anchorMin; }
    Vector2 AnchorMax() const { return anchorMax; }
    /// Sets the anchors. Anchored position and size delta don't change, so the rectangle follows the anchors.
    void SetAnchors(Vector2 min, Vector2 max);
    void SetAnchorMin(Vector2 min) { SetAnchors(min, anchorMax); }
    void SetAnchorMax(Vector2 max) { SetAnchors(anchorMin, max); }
    /// The point of the rectangle that lies at the transform's position. (0, 0) is the lower left corner, (1,
    /// 1) the upper right one. The rectangle rotates about this point.
    Vector2 Pivot() const { return pivot; }
    void SetPivot(Vector2 point);

    Vector2 AnchoredPosition() const;
    void SetAnchoredPosition(Vector2 position);
    /// Returns the anchored position as x and y, and the local position's z.
    Vector3 AnchoredPosition3D() const;
    void SetAnchoredPosition3D(Vector3 position);
    Vector2 SizeDelta() const { return sizeDelta; }
    void SetSizeDelta(Vector2 delta);

    /// Returns the rectangle in its own space, where the pivot is at (0, 0).
    Rectangle Rect() const;
    Vector2 Size() const;
    /// Sets the size in units, whatever the anchors are.
    void SetSize(Vector2 size);
    void SetWidth(float width) { SetSize({width, Size().y}); }
    void SetHeight(float height) { SetSize({Size().x, height}); }

    enum class Edge { Left, Right, Top, Bottom };
    /// Anchors the rectangle to one edge of the parent, at a distance of `inset`. `size` is the new width or
    /// height.
    void SetInset(Edge edge, float inset, float size);

    /// Returns the corners in world space: lower left, upper left, upper right, lower right.
    void WorldCorners(Vector3 (&corners)[4]) const;

    // --- For the UI toolkit only

    /// Returns the enabled components on this object that concern a canvas or a layout.
    const std::vector<ui::CanvasPart*>& Parts() const { return m_parts; }
    void AddPart(ui::CanvasPart& part);
    void RemovePart(ui::CanvasPart& part);
    /// Returns the nearest canvas on this object or above it; null if there is none.
    ui::Canvas* FindCanvas() const;
    /// Updates the position and size from the parent's current rectangle. If other code has set the
    /// transform's position directly, adjusts the anchored position to it. Children and listeners are
    /// notified the first time, and whenever the size has changed.
    void UpdateFromParent() const;
    /// Returns the rectangles that have moved within their parents since the last call of
    /// CanvasDrawing::InvalidateMoved(), which clears the list.
    static std::vector<Ref<RectangleTransform>>& MovedList();
    struct Notes {
        /// `isInMovedList`: whether the rectangle is in the list that MovedList() returns. `marked`: whether
        /// it's in the list of rectangles that need a new layout.
        bool isInMovedList = false, marked = false;
        /// Number of the last layout round that included this rectangle.
        uint32_t layoutRound = 0;
        /// For each axis, the size hint of this rectangle when the layout group above last placed it.
        ui::SizeHint sizeHint[2];
    } notes;

    BOOST_DESCRIBE_CLASS(RectangleTransform, (Transform), (), (),
                         (anchorMin, anchorMax, pivot, sizeDelta, placed, anchored, resting, parentOrigin,
                          parentSize))

protected:
    void OnPrepare() override { UpdateFromParent(); }
    void OnJoin() override;
    void OnLeave() override;
    friend class ComponentType;
    RectangleTransform() { EnableOnMoved(); }
    void OnPlaced() override;
    void OnMoved() override;

private:
    Vector2 SizeIn(Vector2 parent) const { return (anchorMax - anchorMin) * parent + sizeDelta; }
    Vector2 AnchorPoint() const;
    RectangleTransform* ParentRectangle() const;
    void UpdateAnchoredPosition();
    void MoveTransformTo(Vector2 position);
    void SetPlacement(Vector2 min, Vector2 max, Vector2 position, Vector2 delta);
    void UpdateDependents();

    // Scene data refers to these fields by their names. When an object is copied, `placed` and the four
    // fields after it ensure that the copy has exactly the same position.
    Vector2 anchorMin{0.5f, 0.5f}, anchorMax{0.5f, 0.5f}, pivot{0.5f, 0.5f}, sizeDelta{100, 100};
    bool placed = false;
    Vector2 anchored;
    /// The local position that follows from `anchored`. If LocalPosition() differs from it, other code has
    /// set the transform's position directly.
    Vector2 resting;
    Vector2 parentOrigin, parentSize;

    std::vector<ui::CanvasPart*> m_parts;
    /// The parent rectangle. While the object moves to another parent, this is still the old one, whose
    /// layout must be updated, too.
    Ref<RectangleTransform> m_lastParent;
};

}  // namespace engine
