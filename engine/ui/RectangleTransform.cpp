#include "engine/ui/RectangleTransform.h"

#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/layout/Layout.h"

namespace engine {

namespace {

/// Vector2 compares with a tolerance, which is too coarse for "has anything changed".
bool Same(Vector2 a, Vector2 b) { return a.x == b.x && a.y == b.y; }

template <typename Visit>
void EachChildRectangle(const SceneObject& object, Visit&& visit) {
    for (size_t i = 0; i < object.ChildCount(); ++i) {
        if (RectangleTransform* child = RectangleTransform::Of(object.Child(i))) visit(*child);
    }
}

/// The canvas that still draws something of this branch.
ui::Canvas* DrawingCanvas(const RectangleTransform& branch) {
    for (ui::CanvasPart* part : branch.Parts()) {
        if (part->GetRole() != ui::CanvasPart::Role::Renderer) continue;
        if (ui::Canvas* canvas = static_cast<ui::CanvasRenderer*>(part)->DrawnBy()) return canvas;
    }
    ui::Canvas* found = nullptr;
    EachChildRectangle(branch.Owner(), [&](RectangleTransform& child) {
        if (!found) found = DrawingCanvas(child);
    });
    return found;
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
    SetLocalPosition({position.x, position.y, LocalPosition().z});
}

void RectangleTransform::Resolve() const {
    auto& self = const_cast<RectangleTransform&>(*this);
    Vector2 origin, size;
    if (const RectangleTransform* parent = ParentRectangle()) {
        parent->Resolve();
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
    if (first || !Same(before, SizeIn(size))) self.Resized();
}

void RectangleTransform::Resized() {
    // A part may add or remove others.
    for (size_t i = 0; i < m_parts.size(); ++i) m_parts[i]->OnResized();
    EachChildRectangle(Owner(), [](RectangleTransform& child) { child.Resolve(); });
}

void RectangleTransform::SetAnchors(Vector2 min, Vector2 max) {
    Resolve();
    const Vector2 before = SizeIn(parentSize);
    anchorMin = min;
    anchorMax = max;
    Put(Reference() + anchored);
    if (!Same(before, SizeIn(parentSize))) Resized();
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
    if (Same(anchored, position)) return;
    anchored = position;
    Put(Reference() + anchored);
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
    if (Same(sizeDelta, delta)) return;
    sizeDelta = delta;
    Resized();
}

/// Changes above arrive by themselves, so only a rectangle that was never placed has to look.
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
    Vector2 min = anchorMin, max = anchorMax, delta = sizeDelta, position = AnchoredPosition();
    const bool sideways = edge == Edge::Left || edge == Edge::Right;
    const bool far = edge == Edge::Right || edge == Edge::Top;
    const float own = sideways ? pivot.x : pivot.y;
    (sideways ? min.x : min.y) = (sideways ? max.x : max.y) = far ? 1.0f : 0.0f;
    (sideways ? delta.x : delta.y) = size;
    (sideways ? position.x : position.y) = far ? -inset - size * (1 - own) : inset + size * own;
    SetAnchors(min, max);
    SetSizeDelta(delta);
    SetAnchoredPosition(position);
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
    if (ui::Canvas* canvas = FindCanvas()) canvas->Drawing().MarkOrder();
}

void RectangleTransform::Leave(ui::CanvasPart& part) {
    std::erase(m_parts, &part);
    if (ui::Canvas* canvas = FindCanvas()) canvas->Drawing().MarkOrder();
}

ui::Canvas* RectangleTransform::FindCanvas() const {
    ui::Canvas* found = nullptr;
    for (const Transform* above = this; above; above = above->Parent()) {
        const RectangleTransform* rectangle = Of(above->Owner());
        if (!rectangle) continue;
        for (ui::CanvasPart* part : rectangle->m_parts) {
            if (part->GetRole() == ui::CanvasPart::Role::Canvas) found = static_cast<ui::Canvas*>(part);
        }
    }
    return found;
}

void RectangleTransform::OnPlaced() {
    // While data are read, the fields are still to come.
    if (placed || Owner().InLoadedScene()) Resolve();
    if (!Owner().InLoadedScene()) return;
    if (m_holder) ui::Layout::Mark(*m_holder);
    m_holder = ParentRectangle();
    if (m_holder) ui::Layout::Mark(*m_holder);
    ui::Canvas* canvas = FindCanvas();
    if (canvas) canvas->Drawing().MarkOrder();
    ui::Canvas* before = DrawingCanvas(*this);
    if (before && before != canvas) before->Drawing().MarkOrder();
}

void RectangleTransform::OnEnabled() {
    m_holder = ParentRectangle();
    if (m_holder) ui::Layout::Mark(*m_holder);
}

void RectangleTransform::OnDisabled() {
    if (m_holder) ui::Layout::Mark(*m_holder);
}

void RectangleTransform::OnMoved() {
    for (ui::CanvasPart* part : m_parts) {
        if (part->GetRole() == ui::CanvasPart::Role::Renderer)
            static_cast<ui::CanvasRenderer*>(part)->MarkMoved();
    }
}

}  // namespace engine
