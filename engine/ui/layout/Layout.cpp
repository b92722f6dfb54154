#include "engine/ui/layout/Layout.h"

#include <algorithm>
#include <vector>

#include "engine/base/Log.h"

namespace engine::ui {

namespace {

// Both keep their memory from frame to frame.
std::vector<Ref<RectangleTransform>> g_marked, g_running;
/// Sizes that a layout sets are no reason for another one.
bool g_arranging = false;
uint64_t g_runCount = 0;

bool HasLayout(const RectangleTransform& rectangle) {
    const auto& parts = rectangle.Parts();
    return std::any_of(parts.begin(), parts.end(), [](const CanvasPart* part) {
        return part->GetRole() == CanvasPart::Role::Layout || part->GetRole() == CanvasPart::Role::Fitter;
    });
}

void Arrange(const RectangleTransform& rectangle, Axis axis) {
    // A group shares out the room that a fitter beside it has made.
    for (const CanvasPart::Role role : {CanvasPart::Role::Fitter, CanvasPart::Role::Layout}) {
        for (size_t i = 0; i < rectangle.Parts().size(); ++i) {
            if (rectangle.Parts()[i]->GetRole() == role) rectangle.Parts()[i]->Arrange(axis);
        }
    }
    const SceneObject& object = rectangle.Owner();
    for (size_t i = 0; i < object.ChildCount(); ++i) {
        const SceneObject& child = object.Child(i);
        const RectangleTransform* below = RectangleTransform::Of(child);
        if (below && child.ActiveInHierarchy()) Arrange(*below, axis);
    }
}

}  // namespace

uint64_t Layout::RunCount() { return g_runCount; }

void Layout::Mark(const RectangleTransform& rectangle) {
    if (g_arranging) return;
    // A group's own size may matter to the one above it, and so on.
    const RectangleTransform* top = HasLayout(rectangle) ? &rectangle : nullptr;
    for (const Transform* above = rectangle.Parent(); above; above = above->Parent()) {
        const RectangleTransform* group = RectangleTransform::Of(above->Owner());
        if (!group || !HasLayout(*group)) break;
        top = group;
    }
    if (!top) return;
    const Ref<RectangleTransform> entry(const_cast<RectangleTransform*>(top));
    if (std::find(g_marked.begin(), g_marked.end(), entry) == g_marked.end()) g_marked.push_back(entry);
}

void Layout::RebuildNow(const RectangleTransform& rectangle) {
    ++g_runCount;
    const bool outer = std::exchange(g_arranging, true);
    Guarded("Layout", [&] {
        Arrange(rectangle, Axis::Horizontal);
        Arrange(rectangle, Axis::Vertical);
    });
    g_arranging = outer;
}

void Layout::Run() {
    g_running.swap(g_marked);
    for (const Ref<RectangleTransform>& rectangle : g_running) {
        if (rectangle && rectangle->Owner().ActiveInHierarchy()) RebuildNow(*rectangle);
    }
    g_running.clear();
}

SizeWish Layout::WishOf(const RectangleTransform& rectangle, Axis axis) {
    SizeWish result{0, 0, 0};
    const LayoutElement* ruler = nullptr;
    for (CanvasPart* part : rectangle.Parts()) {
        if (part->GetRole() == CanvasPart::Role::Other && typeid(*part) == typeid(LayoutElement)) {
            ruler = static_cast<LayoutElement*>(part);
            continue;
        }
        const SizeWish wish = part->Wish(axis);
        result.min = std::max(result.min, wish.min);
        result.preferred = std::max({result.preferred, wish.preferred, wish.min});
        result.flexible = std::max(result.flexible, wish.flexible);
    }
    if (ruler) {
        const SizeWish rule = const_cast<LayoutElement*>(ruler)->Wish(axis);
        if (rule.min >= 0) result.min = rule.min;
        if (rule.preferred >= 0) result.preferred = rule.preferred;
        if (rule.flexible >= 0) result.flexible = rule.flexible;
        result.preferred = std::max(result.preferred, result.min);
    }
    return result;
}

SizeWish LayoutElement::Wish(Axis axis) {
    return axis == Axis::Horizontal ? SizeWish{minWidth, preferredWidth, flexibleWidth}
                                    : SizeWish{minHeight, preferredHeight, flexibleHeight};
}

void SizeFitter::Arrange(Axis axis) {
    const FitMode mode = axis == Axis::Horizontal ? horizontal : vertical;
    if (mode == FitMode::Free) return;
    RectangleTransform& rectangle = Rectangle();
    const SizeWish wish = Layout::WishOf(rectangle, axis);
    const float size = mode == FitMode::Min ? wish.min : wish.preferred;
    if (axis == Axis::Horizontal)
        rectangle.SetWidth(size);
    else
        rectangle.SetHeight(size);
}

}  // namespace engine::ui
