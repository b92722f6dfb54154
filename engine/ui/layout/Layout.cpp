#include "engine/ui/layout/Layout.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "engine/base/Log.h"
#include "engine/ui/layout/Groups.h"

namespace engine::ui {

namespace {

using Role = CanvasPart::Role;

uint64_t g_arrangeCount = 0;

/// Returns the first part of the rectangle with this role; null if there is none.
CanvasPart* FindPart(const RectangleTransform& rectangle, Role role) {
    for (CanvasPart* part : rectangle.Parts()) {
        if (part->GetRole() == role) return part;
    }
    return nullptr;
}

bool HasLayout(const RectangleTransform& rectangle) {
    return FindPart(rectangle, Role::Layout) || FindPart(rectangle, Role::Fitter);
}

/// Returns the layout group that places this rectangle; null if there is none.
LayoutGroup* GroupAbove(const RectangleTransform& rectangle) {
    const SceneObject* parent = rectangle.Owner().Parent();
    const RectangleTransform* above = parent ? RectangleTransform::Of(*parent) : nullptr;
    CanvasPart* group = above ? FindPart(*above, Role::Layout) : nullptr;
    if (!group || LayoutElement::IsIgnored(rectangle)) return nullptr;
    return static_cast<LayoutGroup*>(group);  // only layout groups have Role::Layout
}

/// One run of the layout, over some rectangles and those that depend on them: first all widths, then all
/// heights.
class Pass {
public:
    /// Returns a pass that isn't running. A layout can start while another one runs, and then needs lists of
    /// its own. Passes are kept to reuse their memory.
    static Pass& Idle() {
        static auto& passes = *new std::vector<std::unique_ptr<Pass>>;
        if (passes.size() <= RunningPasses()) passes.push_back(std::make_unique<Pass>());
        return *passes[RunningPasses()];
    }
    static Pass* Current() { return s_current; }

    /// Lays out the rectangles in `marked`: all widths in a first round, all heights in a second. With
    /// `includeGroupsAbove`, also lays out the layout groups above, if they are affected. The first round
    /// adds its rectangles to `marked`, because their heights depend on their widths.
    void Run(std::vector<Ref<RectangleTransform>>& marked, bool includeGroupsAbove) {
        ++RunningPasses();
        Pass* const outer = std::exchange(s_current, this);
        for (const Axis axis : {Axis::Horizontal, Axis::Vertical}) {
            m_axis = axis;
            m_round = ++s_lastRound;
            AddMarked(marked, includeGroupsAbove);
            ArrangeDue(marked);
        }
        s_current = outer;
        --RunningPasses();
    }

    /// Includes a rectangle in the current round, unless it's already included. Parents are laid out before
    /// their children, so `m_due` is ordered by depth.
    void Add(RectangleTransform& rectangle) {
        if (IsIncluded(rectangle)) return;
        rectangle.notes.layoutRound = m_round;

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

    /// The number of passes that are running, one inside the other.
    static size_t& RunningPasses() {
        static size_t count = 0;
        return count;
    }

    bool IsIncluded(const RectangleTransform& rectangle) const {
        return rectangle.notes.layoutRound == m_round;
    }

    /// Includes the marked rectangles that have a layout. With `includeGroupsAbove`, also includes the layout
    /// groups above that must place their children again.
    void AddMarked(const std::vector<Ref<RectangleTransform>>& marked, bool includeGroupsAbove) {
        for (size_t i = 0, count = marked.size(); i < count; ++i) {
            if (!marked[i] || !marked[i]->Owner().ActiveInHierarchy()) continue;
            if (HasLayout(*marked[i])) Add(*marked[i]);
            if (includeGroupsAbove) CatchAndLog("Layout", [&] { AddGroupsAbove(*marked[i]); });
        }
    }

    /// Lays out all rectangles of the current round, including those that are added meanwhile because their
    /// size changes.
    void ArrangeDue(std::vector<Ref<RectangleTransform>>& marked) {
        while (!m_due.empty()) {
            // Take the rectangle that is highest in the hierarchy.
            std::pop_heap(m_due.begin(), m_due.end());
            const Ref<RectangleTransform> highest = m_due.back().rectangle;
            m_due.pop_back();
            if (!highest) continue;

            // Heights depend on widths. So the second round must include all rectangles whose widths are laid
            // out in the first.
            if (m_axis == Axis::Horizontal) marked.push_back(highest);
            CatchAndLog("Layout", [&] { Arrange(*highest); });
        }
    }

    /// Adds the layout group above `from` if it must place its children again, because the size hint of
    /// `from` has changed. Then does the same for that group, and so on upwards.
    void AddGroupsAbove(RectangleTransform& from) {
        RectangleTransform* below = &from;
        while (const LayoutGroup* group = GroupAbove(*below)) {
            RectangleTransform& above = group->Rectangle();
            if (IsIncluded(above)) return;
            const bool hasSameHint =
                group->MeasureChild(*below, m_axis) == LayoutGroup::LastSizeHint(*below, m_axis);
            if (hasSameHint) return;

            Add(above);
            below = &above;
        }
    }

    /// Runs the fitters and layout groups of one rectangle for the current axis.
    void Arrange(const RectangleTransform& rectangle) {
        ++g_arrangeCount;
        // Run fitters first: they set the size that a layout group on the same object then distributes.
        for (const Role role : {Role::Fitter, Role::Layout}) {
            for (size_t i = 0; i < rectangle.Parts().size(); ++i) {
                if (rectangle.Parts()[i]->GetRole() == role) rectangle.Parts()[i]->Arrange(m_axis);
            }
        }
    }

    static inline Pass* s_current = nullptr;
    /// Number of the last round that has started, in any pass.
    static inline uint32_t s_lastRound = 0;

    /// The rectangles that are still to be laid out in the current round, as a heap.
    std::vector<Due> m_due;
    /// Axis and number of the current round.
    Axis m_axis = Axis::Horizontal;
    uint32_t m_round = 0;
};

// `g_marked`: rectangles that need a new layout. `g_running`: those that Run() is laying out. Both lists are
// kept between frames to reuse their memory.
std::vector<Ref<RectangleTransform>> g_marked, g_running;

}  // namespace

uint64_t Layout::ArrangeCount() { return g_arrangeCount; }

void Layout::Invalidate(RectangleTransform& rectangle) {
    if (rectangle.notes.marked) return;  // already scheduled
    const bool affectsLayout = HasLayout(rectangle) || GroupAbove(rectangle);
    if (!affectsLayout) return;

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
    std::vector<Ref<RectangleTransform>> withLayout;
    rectangle.Owner().Walk(/*withInactive=*/false, [&](SceneObject& object) {
        RectangleTransform* below = RectangleTransform::Of(object);
        if (below && HasLayout(*below)) withLayout.emplace_back(below);
    });
    Pass::Idle().Run(withLayout, /*includeGroupsAbove=*/false);
}

void Layout::Run() {
    if (g_marked.empty()) return;

    // Empty the list of marked rectangles first: the layout may mark some again, for the next frame.
    g_running.swap(g_marked);
    for (const Ref<RectangleTransform>& rectangle : g_running) {
        if (rectangle) rectangle->notes.marked = false;
    }
    Pass::Idle().Run(g_running, /*includeGroupsAbove=*/true);
    g_running.clear();
}

SizeHint Layout::MeasureSize(const RectangleTransform& rectangle, Axis axis) {
    // Parts return -1 for what they have no preference for, so begin with 0.
    SizeHint result{0, 0, 0};
    LayoutElement* element = nullptr;
    for (CanvasPart* part : rectangle.Parts()) {
        // Most parts have another role, which is quicker to compare than the type.
        const bool isElement = part->GetRole() == Role::Other && typeid(*part) == typeid(LayoutElement);
        if (isElement) {
            element = static_cast<LayoutElement*>(part);
            continue;
        }
        const SizeHint hint = part->MeasureSize(axis);
        result.min = std::max(result.min, hint.min);
        result.preferred = std::max({result.preferred, hint.preferred, hint.min});
        result.flexible = std::max(result.flexible, hint.flexible);
    }

    // The element overrides the other parts, wherever it stands in the list.
    if (element) {
        const SizeHint overrides = element->MeasureSize(axis);
        if (overrides.min >= 0) result.min = overrides.min;
        if (overrides.preferred >= 0) result.preferred = overrides.preferred;
        if (overrides.flexible >= 0) result.flexible = overrides.flexible;
        result.preferred = std::max(result.preferred, result.min);
    }
    return result;
}

// --- Elements and fitters

bool LayoutElement::IsIgnored(const RectangleTransform& rectangle) {
    // Most parts have another role, which is quicker to compare than the type.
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

/// Resizes the rectangle along one axis to the size that its content wants.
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
