#include "client/ui/stacks/ViewStack.h"

#include <algorithm>

namespace Telvo::Zuzi::QEL::UI {

bool ViewStack::Has(const BaseUI& view) const {
    return std::any_of(m_views.begin(), m_views.end(), [&](const auto& each) { return each == &view; });
}

bool ViewStack::Remove(const BaseUI& view) {
    return std::erase_if(m_views, [&](const auto& each) { return each == &view; }) > 0;
}

bool ViewStack::RemoveDestroyedTops() {
    const size_t before = m_views.size();
    while (!m_views.empty() && !m_views.back()) m_views.pop_back();
    return m_views.size() != before;
}

void ViewStack::RemoveDestroyed() {
    std::erase_if(m_views, [](const auto& each) { return !each; });
}

void ViewStack::Show(BaseUI& view, const engine::Ref<engine::Transform>& layer) {
    engine::SceneObject& object = view.Owner();
    if (layer) {
        if (object.Parent() != &layer->Owner()) object.SetParent(&layer->Owner(), /*keepWorld=*/false);
        // The last child is drawn in front of the others.
        constexpr size_t Last = SIZE_MAX;
        object.SetSiblingIndex(Last);
    }
    object.SetActive(true);
}

}  // namespace Telvo::Zuzi::QEL::UI
