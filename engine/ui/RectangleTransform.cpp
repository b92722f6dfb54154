#include "engine/ui/RectangleTransform.h"

#include <cmath>

#include "engine/scene/Lifecycle.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/layout/Layout.h"

namespace engine {

namespace {

/// Compares exactly, to notice every change: Vector2's own comparison has a tolerance. Two NaNs count as
/// equal, otherwise the rectangle would seem to change forever.
bool Same(float a, float b) { return a == b || (std::isnan(a) && std::isnan(b)); }
bool Same(Vector2 a, Vector2 b) { return Same(a.x, b.x) && Same(a.y, b.y); }

/// Calls `visit` for the children that have a RectangleTransform.
template <typename Visit>
void EachChildRectangle(const SceneObject& object, Visit&& visit) {
    for (size_t i = 0; i < object.ChildCount(); ++i) {
        if (RectangleTransform* child = RectangleTransform::Of(object.Child(i))) visit(*child);
    }
}

}  // namespace

RectangleTransform* RectangleTransform::Of(const SceneObject& object) {
    static const ComponentType& type = ComponentType::Of<RectangleTransform>();
    Transform& transform = object.Transform();
    return &transform.Type() == &type ? static_cast<RectangleTransform*>(&transform) : nullptr;
}

RectangleTransform* RectangleTransform::ParentRectangle() const {
    const Transform* parent = Parent();
    return parent ? Of(parent->Owner()) : nullptr;
}

/// Returns the point that AnchoredPosition() is relative to, in the parent's space.
Vector2 RectangleTransform::AnchorPoint() const {
    return parentOrigin + parentSize * (anchorMin + (anchorMax - anchorMin) * pivot);
}

/// Moves the transform to this local position, which follows from the anchored position.
void RectangleTransform::MoveTransformTo(Vector2 position) {
    resting = position;
    const Vector3 local = LocalPosition();
    if (!Same({local.x, local.y}, position)) SetLocalPosition({position.x, position.y, local.z});
}

/// Updates the anchored position if other code has set the transform's position directly.
void RectangleTransform::UpdateAnchoredPosition() {
    const Vector2 local{LocalPosition().x, LocalPosition().y};
    if (!placed) {
        // In scene data, the transform's position is the anchored position.
        anchored = local;
    } else if (!Same(local, resting)) {
        // The transform is no longer where this class has put it.
        anchored = local - AnchorPoint();
    }
    resting = local;
}

void RectangleTransform::UpdateFromParent() const {
    // Getters call this function too. It only brings the fields up to date, so it counts as const.
    auto& self = const_cast<RectangleTransform&>(*this);

    // The parent's size, and its lower left corner in its own space. Both are 0 if the parent has no
    // rectangle.
    Vector2 origin, size;
    if (const RectangleTransform* parent = ParentRectangle()) {
        // Parents pass their changes on to their children. So the parent needs an update here only if it was
        // never placed.
        if (!parent->placed) parent->UpdateFromParent();
        size = parent->SizeIn(parent->parentSize);
        origin = -(parent->pivot * size);
    }

    self.UpdateAnchoredPosition();
    const bool isFirstTime = !placed;
    const bool isParentUnchanged = Same(origin, parentOrigin) && Same(size, parentSize);
    if (!isFirstTime && isParentUnchanged) return;

    const Vector2 formerSize = SizeIn(parentSize);
    self.placed = true;
    self.parentOrigin = origin;
    self.parentSize = size;
    self.MoveTransformTo(AnchorPoint() + anchored);

    const bool isSizeUnchanged = Same(formerSize, SizeIn(size));
    if (!isFirstTime && isSizeUnchanged) return;
    self.UpdateDependents();
    Lifecycle::NotifyListeners(Owner(), &HierarchyListener::OnRectangleResized);
}

/// Updates everything that depends on this rectangle's size or pivot.
void RectangleTransform::UpdateDependents() {
    EachChildRectangle(Owner(), [](RectangleTransform& child) { child.UpdateFromParent(); });
    // Loop by index, since OnResized() may add or remove parts.
    for (size_t i = 0; i < m_parts.size(); ++i) m_parts[i]->OnResized();
}

/// Sets the anchors, the anchored position and the size delta in one step. So children and listeners are
/// notified only once, and only if the size has changed.
void RectangleTransform::SetPlacement(Vector2 min, Vector2 max, Vector2 position, Vector2 delta) {
    const Vector2 formerSize = SizeIn(parentSize);
    anchorMin = min;
    anchorMax = max;
    anchored = position;
    sizeDelta = delta;
    MoveTransformTo(AnchorPoint() + anchored);

    if (Same(formerSize, SizeIn(parentSize))) return;
    UpdateDependents();
    Lifecycle::NotifyListeners(Owner(), &HierarchyListener::OnRectangleResized);
}

void RectangleTransform::SetAnchors(Vector2 min, Vector2 max) {
    UpdateFromParent();
    SetPlacement(min, max, anchored, sizeDelta);
}

void RectangleTransform::SetPivot(Vector2 point) {
    UpdateFromParent();
    if (Same(pivot, point)) return;
    pivot = point;
    MoveTransformTo(AnchorPoint() + anchored);
    // OnRectangleResized() isn't sent, because the size itself is the same.
    UpdateDependents();
}

Vector2 RectangleTransform::AnchoredPosition() const {
    UpdateFromParent();
    return anchored;
}

void RectangleTransform::SetAnchoredPosition(Vector2 position) {
    UpdateFromParent();
    SetPlacement(anchorMin, anchorMax, position, sizeDelta);
}

Vector3 RectangleTransform::AnchoredPosition3D() const {
    const Vector2 position = AnchoredPosition();
    return {position.x, position.y, LocalPosition().z};
}

void RectangleTransform::SetAnchoredPosition3D(Vector3 position) {
    SetAnchoredPosition({position.x, position.y});
    if (LocalPosition().z != position.z) SetLocalPosition({LocalPosition().x, LocalPosition().y, position.z});
}

void RectangleTransform::SetSizeDelta(Vector2 delta) {
    UpdateFromParent();
    SetPlacement(anchorMin, anchorMax, anchored, delta);
}

Vector2 RectangleTransform::Size() const {
    if (!placed) UpdateFromParent();
    return SizeIn(parentSize);
}

Rectangle RectangleTransform::Rect() const {
    const Vector2 size = Size();
    return {-pivot.x * size.x, -pivot.y * size.y, size.x, size.y};
}

void RectangleTransform::SetSize(Vector2 size) {
    UpdateFromParent();
    SetSizeDelta(size - (anchorMax - anchorMin) * parentSize);
}

void RectangleTransform::SetInset(Edge edge, float inset, float size) {
    UpdateFromParent();
    const bool isHorizontal = edge == Edge::Left || edge == Edge::Right;
    const bool isFarEdge = edge == Edge::Right || edge == Edge::Top;
    const float anchor = isFarEdge ? 1 : 0;
    const float pivotOnAxis = isHorizontal ? pivot.x : pivot.y;
    // The position of the pivot relative to the edge. At the right and the upper edge, it's negative, since
    // the rectangle lies on the inner side.
    const float position = isFarEdge ? -inset - size * (1 - pivotOnAxis) : inset + size * pivotOnAxis;

    // Both anchors lie on the edge, so the size delta is the size itself. Along the other axis, nothing
    // changes.
    if (isHorizontal) {
        SetPlacement({anchor, anchorMin.y}, {anchor, anchorMax.y}, {position, anchored.y},
                     {size, sizeDelta.y});
    } else {
        SetPlacement({anchorMin.x, anchor}, {anchorMax.x, anchor}, {anchored.x, position},
                     {sizeDelta.x, size});
    }
}

void RectangleTransform::WorldCorners(Vector3 (&corners)[4]) const {
    const Rectangle rect = Rect();
    const Matrix& toWorld = WorldMatrix();
    corners[0] = toWorld.TransformPoint({rect.x, rect.y, 0});
    corners[1] = toWorld.TransformPoint({rect.x, rect.Top(), 0});
    corners[2] = toWorld.TransformPoint({rect.Right(), rect.Top(), 0});
    corners[3] = toWorld.TransformPoint({rect.Right(), rect.y, 0});
}

// --- For the UI toolkit only

void RectangleTransform::AddPart(ui::CanvasPart& part) {
    m_parts.push_back(&part);
    ui::CanvasDrawing::OnPartEnabled(part);
    ui::Layout::Invalidate(*this);
}

void RectangleTransform::RemovePart(ui::CanvasPart& part) {
    std::erase(m_parts, &part);
    ui::CanvasDrawing::OnPartDisabled(part);
    ui::Layout::Invalidate(*this);
}

ui::Canvas* RectangleTransform::FindCanvas() const { return ui::Canvas::FindAbove(&Owner()); }

/// Called when the object gets another parent, or another place among its siblings.
void RectangleTransform::OnPlaced() {
    // While scene data is being read, the fields aren't set yet. OnPrepare() calculates the position
    // afterwards.
    if (placed || Owner().InLoadedScene()) UpdateFromParent();
    if (!Owner().ActiveInHierarchy()) return;

    // Both parents need a new layout: the old one, which is still in `m_lastParent`, and the new one.
    if (m_lastParent) ui::Layout::Invalidate(*m_lastParent);
    RectangleTransform* parent = ParentRectangle();
    // With another parent, another Clip or CanvasGroup may apply.
    const bool hasSameParent = parent && m_lastParent == parent;
    if (!hasSameParent) ui::CanvasDrawing::InvalidateBelow(Owner());
    m_lastParent = parent;
    if (m_lastParent) ui::Layout::Invalidate(*m_lastParent);
    ui::CanvasDrawing::OnReordered(Owner());
}

void RectangleTransform::OnJoin() {
    m_lastParent = ParentRectangle();
    if (m_lastParent) ui::Layout::Invalidate(*m_lastParent);
}

void RectangleTransform::OnLeave() {
    if (m_lastParent) ui::Layout::Invalidate(*m_lastParent);
}

/// Adds the rectangle to the list of those that have moved, for CanvasDrawing::InvalidateMoved().
void RectangleTransform::OnMoved() {
    if (notes.isInMovedList || !Owner().ActiveInHierarchy()) return;
    notes.isInMovedList = true;
    MovedList().emplace_back(this);
}

std::vector<Ref<RectangleTransform>>& RectangleTransform::MovedList() {
    static auto& moved = *new std::vector<Ref<RectangleTransform>>;
    return moved;
}

}  // namespace engine
