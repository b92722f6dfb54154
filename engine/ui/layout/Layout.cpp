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

/// The group that places this rectangle; none for one that nobody places.
LayoutGroup* GroupAbove(const RectangleTransform& rectangle) {
    const SceneObject* parent = rectangle.Owner().Parent();
    const RectangleTransform* above = parent ? RectangleTransform::Of(*parent) : nullptr;
    CanvasPart* group = above ? PartOf(*above, Role::Layout) : nullptr;
    return group && !LayoutElement::Ignored(rectangle) ? static_cast<LayoutGroup*>(group) : nullptr;
}

/// Lays out some rectangles and whatever follows from it, and leaves all others alone.
class Pass {
public:
    /// One that runs inside another one has lists of its own; all keep their memory.
    static Pass& Free() {
        static auto& passes = *new std::vector<std::unique_ptr<Pass>>;
        if (passes.size() <= Depth()) passes.push_back(std::make_unique<Pass>());
        return *passes[Depth()];
    }
    static Pass* Current() { return s_current; }

    /// Begins with what is in `marked`. With `rising`, those above take part as far as it concerns them.
    void Run(std::vector<Ref<RectangleTransform>>& marked, bool rising) {
        ++Depth();
        Pass* const outer = std::exchange(s_current, this);
        for (const Axis axis : {Axis::Horizontal, Axis::Vertical}) {
            m_axis = axis;
            m_number = ++s_number;
            // Heights follow from widths: everybody whose width was looked at takes part again.
            for (size_t i = 0, count = marked.size(); i < count; ++i) {
                if (!marked[i] || !marked[i]->Owner().ActiveInHierarchy()) continue;
                if (HasLayout(*marked[i])) Add(*marked[i]);
                if (rising) Guarded("Layout", [&] { Rise(*marked[i]); });
            }
            while (!m_due.empty()) {
                std::pop_heap(m_due.begin(), m_due.end());
                const Ref<RectangleTransform> next = m_due.back().rectangle;
                m_due.pop_back();
                if (!next) continue;
                if (axis == Axis::Horizontal) marked.push_back(next);
                Guarded("Layout", [&] { Arrange(*next); });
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
        /// Those above come first.
        bool operator<(const Due& other) const { return depth > other.depth; }
    };

    static size_t& Depth() {
        static size_t depth = 0;
        return depth;
    }

    /// A group has to place its children anew when one of them wants another size than it went by.
    void Rise(RectangleTransform& from) {
        RectangleTransform* below = &from;
        while (const LayoutGroup* group = GroupAbove(*below)) {
            RectangleTransform& above = group->Rectangle();
            if (above.notes.pass == m_number ||
                group->ChildWish(*below, m_axis) == LayoutGroup::Seen(*below, m_axis))
                return;
            Add(above);
            below = &above;
        }
    }

    void Arrange(const RectangleTransform& rectangle) {
        ++g_runCount;
        // A group shares out the room that a fitter beside it has made.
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

// Both keep their memory from frame to frame.
std::vector<Ref<RectangleTransform>> g_marked, g_running;

}  // namespace

uint64_t Layout::RunCount() { return g_runCount; }

void Layout::Mark(RectangleTransform& rectangle) {
    if (rectangle.notes.marked || (!HasLayout(rectangle) && !GroupAbove(rectangle))) return;
    rectangle.notes.marked = true;
    g_marked.emplace_back(&rectangle);
}

void Layout::Resized(RectangleTransform& rectangle) {
    if (Pass* pass = Pass::Current())
        pass->Add(rectangle);
    else
        Mark(rectangle);
}

void Layout::RebuildNow(RectangleTransform& rectangle) {
    std::vector<Ref<RectangleTransform>> all;
    rectangle.Owner().Walk(false, [&](SceneObject& object) {
        RectangleTransform* below = RectangleTransform::Of(object);
        if (below && HasLayout(*below)) all.emplace_back(below);
    });
    Pass::Free().Run(all, false);
}

void Layout::Run() {
    if (g_marked.empty()) return;
    g_running.swap(g_marked);
    for (const Ref<RectangleTransform>& rectangle : g_running) {
        if (rectangle) rectangle->notes.marked = false;
    }
    Pass::Free().Run(g_running, true);
    g_running.clear();
}

SizeWish Layout::WishOf(const RectangleTransform& rectangle, Axis axis) {
    SizeWish result{0, 0, 0};
    const LayoutElement* ruler = nullptr;
    for (CanvasPart* part : rectangle.Parts()) {
        if (part->GetRole() == Role::Other && typeid(*part) == typeid(LayoutElement)) {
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

// --- Elements and fitters

bool LayoutElement::Ignored(const RectangleTransform& rectangle) {
    return std::ranges::any_of(rectangle.Parts(), [](CanvasPart* part) {
        const auto* element = part->GetRole() == Role::Other ? dynamic_cast<LayoutElement*>(part) : nullptr;
        return element && element->ignoreLayout;
    });
}

/// The group above places one child more or less.
void LayoutElement::MarkGroup() {
    const SceneObject* parent = Owner().Parent();
    RectangleTransform* above = parent ? RectangleTransform::Of(*parent) : nullptr;
    if (above) Layout::Mark(*above);
}

void LayoutElement::SetIgnoreLayout(bool ignore) {
    if (ignoreLayout == ignore) return;
    ignoreLayout = ignore;
    if (ActiveAndEnabled()) MarkGroup();
}

void LayoutElement::OnJoin() {
    CanvasPart::OnJoin();
    if (ignoreLayout) MarkGroup();
}

void LayoutElement::OnLeave() {
    if (ignoreLayout) MarkGroup();
    CanvasPart::OnLeave();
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
