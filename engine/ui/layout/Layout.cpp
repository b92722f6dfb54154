#include "engine/ui/layout/Layout.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "engine/base/Log.h"
#include "engine/ui/layout/Groups.h"

namespace engine::ui {

namespace {

using Role = CanvasPart::Role;

uint64_t g_runCount = 0;

CanvasPart* PartOf(const RectangleTransform& rectangle, Role role) {
    for (CanvasPart* part : rectangle.Parts()) {
        if (part->GetRole() == role) return part;
    }
    return nullptr;
}

bool HasLayout(const RectangleTransform& rectangle) {
    return PartOf(rectangle, Role::Layout) || PartOf(rectangle, Role::Fitter);
}

/// Returns the layout group that places this rectangle; null if there is none.
LayoutGroup* GroupAbove(const RectangleTransform& rectangle) {
    const SceneObject* parent = rectangle.Owner().Parent();
    const RectangleTransform* above = parent ? RectangleTransform::Of(*parent) : nullptr;
    CanvasPart* group = above ? PartOf(*above, Role::Layout) : nullptr;
    return group && !LayoutElement::IsIgnored(rectangle) ? static_cast<LayoutGroup*>(group) : nullptr;
}

/// One run of the layout, over some rectangles and those that depend on them: first all widths, then all
/// heights.
class Pass {
public:
    /// Returns a pass that isn't running. A layout can start while another one runs, and then needs lists of
    /// its own. Passes are kept to reuse their memory.
    static Pass& Unused() {
        static auto& passes = *new std::vector<std::unique_ptr<Pass>>;
        if (passes.size() <= Depth()) passes.push_back(std::make_unique<Pass>());
        return *passes[Depth()];
    }
    static Pass* Current() { return s_current; }

    /// Lays out the rectangles in `marked`. With `rising`, this includes the layout groups above, if they are
    /// affected.
    void Run(std::vector<Ref<RectangleTransform>>& marked, bool rising) {
        ++Depth();
        Pass* const outer = std::exchange(s_current, this);
        for (const Axis axis : {Axis::Horizontal, Axis::Vertical}) {
            m_axis = axis;
            m_number = ++s_number;
            // Heights depend on widths. So in the second round, `marked` also contains all rectangles whose
            // widths were laid out in the first.
            for (size_t i = 0, count = marked.size(); i < count; ++i) {
                if (!marked[i] || !marked[i]->Owner().ActiveInHierarchy()) continue;
                if (HasLayout(*marked[i])) Add(*marked[i]);
                if (rising) CatchAndLog("Layout", [&] { AddGroupsAbove(*marked[i]); });
            }
            while (!m_due.empty()) {
                std::pop_heap(m_due.begin(), m_due.end());
                const Ref<RectangleTransform> next = m_due.back().rectangle;
                m_due.pop_back();
                if (!next) continue;
                if (axis == Axis::Horizontal) marked.push_back(next);
                CatchAndLog("Layout", [&] { Arrange(*next); });
            }
        }
        s_current = outer;
        --Depth();
    }

    void Add(RectangleTransform& rectangle) {
        if (rectangle.notes.pass == m_number) return;
        rectangle.notes.pass = m_number;
        int depth = 0;
        for (const engine::Transform* above = rectangle.Parent(); above; above = above->Parent()) ++depth;
        m_due.push_back({depth, &rectangle});
        std::push_heap(m_due.begin(), m_due.end());
    }

private:
    struct Due {
        int depth;
        Ref<RectangleTransform> rectangle;
        /// Makes std::pop_heap() return the rectangles from the top of the hierarchy to the bottom.
        bool operator<(const Due& other) const { return depth > other.depth; }
    };

    static size_t& Depth() {
        static size_t depth = 0;
        return depth;
    }

    /// Adds the layout group above `from` if it must place its children again, because the size hint of
    /// `from` has changed. Then does the same for that group, and so on upwards.
    void AddGroupsAbove(RectangleTransform& from) {
        RectangleTransform* below = &from;
        while (const LayoutGroup* group = GroupAbove(*below)) {
            RectangleTransform& above = group->Rectangle();
            if (above.notes.pass == m_number ||
                group->MeasureChild(*below, m_axis) == LayoutGroup::LastSizeHint(*below, m_axis))
                return;
            Add(above);
            below = &above;
        }
    }

    void Arrange(const RectangleTransform& rectangle) {
        ++g_runCount;
        // Run fitters first: they set the size that a layout group on the same object then distributes.
        for (const Role role : {Role::Fitter, Role::Layout}) {
            for (size_t i = 0; i < rectangle.Parts().size(); ++i) {
                if (rectangle.Parts()[i]->GetRole() == role) rectangle.Parts()[i]->Arrange(m_axis);
            }
        }
    }

    static inline Pass* s_current = nullptr;
    static inline uint32_t s_number = 0;

    std::vector<Due> m_due;
    Axis m_axis = Axis::Horizontal;
    uint32_t m_number = 0;
};

// `g_marked`: rectangles that need a new layout. `g_running`: those that Run() is laying out. Both lists are
// kept between frames to reuse their memory.
std::vector<Ref<RectangleTransform>> g_marked, g_running;

}  // namespace

uint64_t Layout::ArrangeCount() { return g_runCount; }

void Layout::Invalidate(RectangleTransform& rectangle) {
    if (rectangle.notes.marked || (!HasLayout(rectangle) && !GroupAbove(rectangle))) return;
    rectangle.notes.marked = true;
    g_marked.emplace_back(&rectangle);
}

void Layout::OnResized(RectangleTransform& rectangle) {
    if (Pass* pass = Pass::Current())
        pass->Add(rectangle);
    else
        Invalidate(rectangle);
}

void Layout::RebuildNow(RectangleTransform& rectangle) {
    std::vector<Ref<RectangleTransform>> all;
    rectangle.Owner().Walk(false, [&](SceneObject& object) {
        RectangleTransform* below = RectangleTransform::Of(object);
        if (below && HasLayout(*below)) all.emplace_back(below);
    });
    Pass::Unused().Run(all, false);
}

void Layout::Run() {
    if (g_marked.empty()) return;
    g_running.swap(g_marked);
    for (const Ref<RectangleTransform>& rectangle : g_running) {
        if (rectangle) rectangle->notes.marked = false;
    }
    Pass::Unused().Run(g_running, true);
    g_running.clear();
}

SizeHint Layout::MeasureSize(const RectangleTransform& rectangle, Axis axis) {
    SizeHint result{0, 0, 0};
    const LayoutElement* element = nullptr;
    for (CanvasPart* part : rectangle.Parts()) {
        if (part->GetRole() == Role::Other && typeid(*part) == typeid(LayoutElement)) {
            element = static_cast<LayoutElement*>(part);
            continue;
        }
        const SizeHint hint = part->MeasureSize(axis);
        result.min = std::max(result.min, hint.min);
        result.preferred = std::max({result.preferred, hint.preferred, hint.min});
        result.flexible = std::max(result.flexible, hint.flexible);
    }
    if (element) {
        const SizeHint own = const_cast<LayoutElement*>(element)->MeasureSize(axis);
        if (own.min >= 0) result.min = own.min;
        if (own.preferred >= 0) result.preferred = own.preferred;
        if (own.flexible >= 0) result.flexible = own.flexible;
        result.preferred = std::max(result.preferred, result.min);
    }
    return result;
}

// --- Elements and fitters

bool LayoutElement::IsIgnored(const RectangleTransform& rectangle) {
    return std::ranges::any_of(rectangle.Parts(), [](CanvasPart* part) {
        const auto* element = part->GetRole() == Role::Other ? dynamic_cast<LayoutElement*>(part) : nullptr;
        return element && element->ignoreLayout;
    });
}

/// Schedules a new layout of the group above. Call this when that group starts or stops placing this object.
void LayoutElement::InvalidateGroup() {
    const SceneObject* parent = Owner().Parent();
    RectangleTransform* above = parent ? RectangleTransform::Of(*parent) : nullptr;
    if (above) Layout::Invalidate(*above);
}

void LayoutElement::SetIgnoreLayout(bool ignore) {
    if (ignoreLayout == ignore) return;
    ignoreLayout = ignore;
    if (ActiveAndEnabled()) InvalidateGroup();
}

void LayoutElement::OnJoin() {
    CanvasPart::OnJoin();
    if (ignoreLayout) InvalidateGroup();
}

void LayoutElement::OnLeave() {
    if (ignoreLayout) InvalidateGroup();
    CanvasPart::OnLeave();
}

SizeHint LayoutElement::MeasureSize(Axis axis) {
    return axis == Axis::Horizontal ? SizeHint{minWidth, preferredWidth, flexibleWidth}
                                    : SizeHint{minHeight, preferredHeight, flexibleHeight};
}

void SizeFitter::Arrange(Axis axis) {
    const FitMode mode = axis == Axis::Horizontal ? horizontal : vertical;
    if (mode == FitMode::Free) return;
    RectangleTransform& rectangle = Rectangle();
    const SizeHint hint = Layout::MeasureSize(rectangle, axis);
    const float size = mode == FitMode::Min ? hint.min : hint.preferred;
    if (axis == Axis::Horizontal)
        rectangle.SetWidth(size);
    else
        rectangle.SetHeight(size);
}

}  // namespace engine::ui
