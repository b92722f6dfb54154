#include "engine/ui/Rebuild.h"

#include <vector>

#include "engine/base/Log.h"

namespace engine::ui {

namespace {

// `g_waiting`: elements that wait for the next rebuild. `g_running`: elements of the current rebuild. Both
// lists are kept between frames to reuse their memory.
std::vector<Ref<CanvasElement>> g_waiting, g_running;

}  // namespace

void RebuildQueue::Add(CanvasElement& element, Ref<CanvasElement> entry) {
    element.m_waitingIndex = static_cast<uint32_t>(g_waiting.size());
    g_waiting.push_back(entry);
}

/// Removes an element from both lists. Its entries stay there as null, so that the other elements keep their
/// indices.
void RebuildQueue::Unregister(CanvasElement& element) {
    if (element.m_waitingIndex != CanvasElement::None) g_waiting[element.m_waitingIndex] = nullptr;
    if (element.m_runningIndex != CanvasElement::None) g_running[element.m_runningIndex] = nullptr;
    element.m_waitingIndex = element.m_runningIndex = CanvasElement::None;
}

bool RebuildQueue::Empty() { return g_waiting.empty(); }

/// Lets all elements that have been registered build their meshes.
void RebuildQueue::Run() {
    // Elements that are registered from now on wait for the next rebuild.
    g_running.swap(g_waiting);
    // The elements have changed lists. Unregister() needs their index in the new one.
    for (const Ref<CanvasElement>& element : g_running) {
        if (!element) continue;
        element->m_runningIndex = element->m_waitingIndex;
        element->m_waitingIndex = CanvasElement::None;
    }

    // The second stage is for widgets that need the finished layout of a text, such as a caret.
    for (const RebuildStage stage : {RebuildStage::PreRender, RebuildStage::LatePreRender}) {
        for (size_t i = 0; i < g_running.size(); ++i) {
            if (g_running[i]) CatchAndLog("Canvas rebuild", [&] { g_running[i]->Rebuild(stage); });
        }
    }

    for (const Ref<CanvasElement>& element : g_running) {
        if (element) element->m_runningIndex = CanvasElement::None;
    }
    g_running.clear();
}

}  // namespace engine::ui
