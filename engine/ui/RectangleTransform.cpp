#include "engine/ui/RectangleTransform.h"

#include <cmath>

#include "engine/scene/Lifecycle.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/layout/Layout.h"

namespace engine {

namespace {

/// Vector2 compares with a tolerance, which is too coarse for "has anything changed". What is no number stays
/// as it is, or changes would never end.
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

/// The anchors' point that the pivot counts from, in the parent's space.
Vector2 RectangleTransform::Reference() const {
    return parentOrigin + parentSize * (anchorMin + (anchorMax - anchorMin) * pivot);
}

void RectangleTransform::Put(Vector2 position) {
    resting = position;
    const Vector3 local = LocalPosition();
    if (!Same({local.x, local.y}, position)) SetLocalPosition({position.x, position.y, local.z});
}

void RectangleTransform::Resolve() const {
    auto& self = const_cast<RectangleTransform&>(*this);
    Vector2 origin, size;
    if (const RectangleTransform* parent = ParentRectangle()) {
        // Changes above arrive by themselves, so only a rectangle that was never placed has to look.
        if (!parent->placed) parent->Resolve();
        size = parent->SizeIn(parent->parentSize);
        origin = -(parent->pivot * size);
    }
    const Vector2 local{LocalPosition().x, LocalPosition().y};
    const bool first = !placed;
    if (first)
        self.anchored = local;
    else if (!Same(local, resting))
        self.anchored = local - Reference();
    self.resting = local;
    if (!first && Same(origin, parentOrigin) && Same(size, parentSize)) return;

    const Vector2 before = SizeIn(parentSize);
    self.placed = true;
    self.parentOrigin = origin;
    self.parentSize = size;
    self.Put(Reference() + anchored);
    if (!first && Same(before, SizeIn(size))) return;
    self.Resized();
    Lifecycle::Tell(Owner(), &HierarchyListener::OnRectangleResized);
}

void RectangleTransform::Resized() {
    EachChildRectangle(Owner(), [](RectangleTransform& child) { child.Resolve(); });
    // A part may add or remove others.
    for (size_t i = 0; i < m_parts.size(); ++i) m_parts[i]->OnResized();
}

/// All in one step: whoever depends on it hears of it once, and not at all when it stays as it was.
void RectangleTransform::Hang(Vector2 min, Vector2 max, Vector2 position, Vector2 delta) {
    const Vector2 before = SizeIn(parentSize);
    anchorMin = min;
    anchorMax = max;
    anchored = position;
    sizeDelta = delta;
    Put(Reference() + anchored);
    if (Same(before, SizeIn(parentSize))) return;
    Resized();
    Lifecycle::Tell(Owner(), &HierarchyListener::OnRectangleResized);
}

void RectangleTransform::SetAnchors(Vector2 min, Vector2 max) {
    Resolve();
    Hang(min, max, anchored, sizeDelta);
}

void RectangleTransform::SetPivot(Vector2 point) {
    Resolve();
    if (Same(pivot, point)) return;
    pivot = point;
    Put(Reference() + anchored);
    Resized();
}

Vector2 RectangleTransform::AnchoredPosition() const {
    Resolve();
    return anchored;
}

void RectangleTransform::SetAnchoredPosition(Vector2 position) {
    Resolve();
    Hang(anchorMin, anchorMax, position, sizeDelta);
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
    Resolve();
    Hang(anchorMin, anchorMax, anchored, delta);
}

Vector2 RectangleTransform::Size() const {
    if (!placed) Resolve();
    return SizeIn(parentSize);
}

Rectangle RectangleTransform::Rect() const {
    const Vector2 size = Size();
    return {-pivot.x * size.x, -pivot.y * size.y, size.x, size.y};
}

void RectangleTransform::SetSize(Vector2 size) {
    Resolve();
    SetSizeDelta(size - (anchorMax - anchorMin) * parentSize);
}

void RectangleTransform::SetInset(Edge edge, float inset, float size) {
    Resolve();
    Vector2 min = anchorMin, max = anchorMax, delta = sizeDelta, position = anchored;
    const bool sideways = edge == Edge::Left || edge == Edge::Right;
    const bool far = edge == Edge::Right || edge == Edge::Top;
    const float own = sideways ? pivot.x : pivot.y;
    (sideways ? min.x : min.y) = (sideways ? max.x : max.y) = far ? 1.0f : 0.0f;
    (sideways ? delta.x : delta.y) = size;
    (sideways ? position.x : position.y) = far ? -inset - size * (1 - own) : inset + size * own;
    Hang(min, max, position, delta);
}

void RectangleTransform::Corners(Vector3 (&corners)[4]) const {
    const Rectangle rect = Rect();
    const Matrix& place = WorldMatrix();
    corners[0] = place.Point({rect.x, rect.y, 0});
    corners[1] = place.Point({rect.x, rect.Top(), 0});
    corners[2] = place.Point({rect.Right(), rect.Top(), 0});
    corners[3] = place.Point({rect.Right(), rect.y, 0});
}

// --- For the toolkit

void RectangleTransform::Join(ui::CanvasPart& part) {
    m_parts.push_back(&part);
    ui::CanvasDrawing::Joined(part);
    ui::Layout::Mark(*this);
}

void RectangleTransform::Leave(ui::CanvasPart& part) {
    std::erase(m_parts, &part);
    ui::CanvasDrawing::Left(part);
    ui::Layout::Mark(*this);
}

ui::Canvas* RectangleTransform::FindCanvas() const { return ui::Canvas::Above(&Owner()); }

void RectangleTransform::OnPlaced() {
    // While data are read, the fields are still to come.
    if (placed || Owner().InLoadedScene()) Resolve();
    if (!Owner().ActiveInHierarchy()) return;
    if (m_holder) ui::Layout::Mark(*m_holder);
    RectangleTransform* parent = ParentRectangle();
    // Among the same siblings it keeps the clips and groups that it has above it.
    if (!parent || !(m_holder == parent)) ui::CanvasDrawing::MarkBelow(Owner());
    m_holder = parent;
    if (m_holder) ui::Layout::Mark(*m_holder);
    ui::CanvasDrawing::Placed(Owner());
}

void RectangleTransform::OnJoin() {
    m_holder = ParentRectangle();
    if (m_holder) ui::Layout::Mark(*m_holder);
}

void RectangleTransform::OnLeave() {
    if (m_holder) ui::Layout::Mark(*m_holder);
}

void RectangleTransform::OnMoved() {
    if (notes.moved || !Owner().ActiveInHierarchy()) return;
    notes.moved = true;
    Shifted().emplace_back(this);
}

std::vector<Ref<RectangleTransform>>& RectangleTransform::Shifted() {
    static auto& moved = *new std::vector<Ref<RectangleTransform>>;
    return moved;
}

}  // namespace engine
