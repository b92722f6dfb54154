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

void RectangleTransform::SetRestingPosition(Vector2 position) {
    resting = position;
    const Vector3 local = LocalPosition();
    if (!Same({local.x, local.y}, position)) SetLocalPosition({position.x, position.y, local.z});
}

void RectangleTransform::UpdateFromParent() const {
    auto& self = const_cast<RectangleTransform&>(*this);
    Vector2 origin, size;
    if (const RectangleTransform* parent = ParentRectangle()) {
        // Parents pass their changes on to their children. So the parent needs an update here only if it was
        // never placed.
        if (!parent->placed) parent->UpdateFromParent();
        size = parent->SizeIn(parent->parentSize);
        origin = -(parent->pivot * size);
    }
    const Vector2 local{LocalPosition().x, LocalPosition().y};
    const bool first = !placed;
    if (first)
        self.anchored = local;
    else if (!Same(local, resting))
        self.anchored = local - AnchorPoint();
    self.resting = local;
    if (!first && Same(origin, parentOrigin) && Same(size, parentSize)) return;

    const Vector2 before = SizeIn(parentSize);
    self.placed = true;
    self.parentOrigin = origin;
    self.parentSize = size;
    self.SetRestingPosition(AnchorPoint() + anchored);
    if (!first && Same(before, SizeIn(size))) return;
    self.PropagateSize();
    Lifecycle::NotifyListeners(Owner(), &HierarchyListener::OnRectangleResized);
}

void RectangleTransform::PropagateSize() {
    EachChildRectangle(Owner(), [](RectangleTransform& child) { child.UpdateFromParent(); });
    // Loop by index, since OnResized() may add or remove parts.
    for (size_t i = 0; i < m_parts.size(); ++i) m_parts[i]->OnResized();
}

/// Sets the anchors, the anchored position and the size delta in one step. So children and listeners are
/// notified only once, and only if the size has changed.
void RectangleTransform::SetPlacement(Vector2 min, Vector2 max, Vector2 position, Vector2 delta) {
    const Vector2 before = SizeIn(parentSize);
    anchorMin = min;
    anchorMax = max;
    anchored = position;
    sizeDelta = delta;
    SetRestingPosition(AnchorPoint() + anchored);
    if (Same(before, SizeIn(parentSize))) return;
    PropagateSize();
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
    SetRestingPosition(AnchorPoint() + anchored);
    PropagateSize();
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
    Vector2 min = anchorMin, max = anchorMax, delta = sizeDelta, position = anchored;
    const bool sideways = edge == Edge::Left || edge == Edge::Right;
    const bool far = edge == Edge::Right || edge == Edge::Top;
    const float own = sideways ? pivot.x : pivot.y;
    (sideways ? min.x : min.y) = (sideways ? max.x : max.y) = far ? 1.0f : 0.0f;
    (sideways ? delta.x : delta.y) = size;
    (sideways ? position.x : position.y) = far ? -inset - size * (1 - own) : inset + size * own;
    SetPlacement(min, max, position, delta);
}

void RectangleTransform::WorldCorners(Vector3 (&corners)[4]) const {
    const Rectangle rect = Rect();
    const Matrix& place = WorldMatrix();
    corners[0] = place.TransformPoint({rect.x, rect.y, 0});
    corners[1] = place.TransformPoint({rect.x, rect.Top(), 0});
    corners[2] = place.TransformPoint({rect.Right(), rect.Top(), 0});
    corners[3] = place.TransformPoint({rect.Right(), rect.y, 0});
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

void RectangleTransform::OnPlaced() {
    // Don't calculate the position while scene data is being read: the fields aren't set yet.
    if (placed || Owner().InLoadedScene()) UpdateFromParent();
    if (!Owner().ActiveInHierarchy()) return;
    if (m_lastParent) ui::Layout::Invalidate(*m_lastParent);
    RectangleTransform* parent = ParentRectangle();
    // With another parent, another Clip or CanvasGroup may apply.
    if (!parent || !(m_lastParent == parent)) ui::CanvasDrawing::InvalidateBelow(Owner());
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

void RectangleTransform::OnMoved() {
    if (notes.moved || !Owner().ActiveInHierarchy()) return;
    notes.moved = true;
    MovedList().emplace_back(this);
}

std::vector<Ref<RectangleTransform>>& RectangleTransform::MovedList() {
    static auto& moved = *new std::vector<Ref<RectangleTransform>>;
    return moved;
}

}  // namespace engine
