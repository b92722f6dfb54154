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

void RebuildQueue::Unregister(CanvasElement& element) {
    if (element.m_waitingIndex != CanvasElement::None) g_waiting[element.m_waitingIndex] = nullptr;
    if (element.m_runningIndex != CanvasElement::None) g_running[element.m_runningIndex] = nullptr;
    element.m_waitingIndex = element.m_runningIndex = CanvasElement::None;
}

bool RebuildQueue::Empty() { return g_waiting.empty(); }

void RebuildQueue::Run() {
    // Elements that are registered from now on wait for the next rebuild.
    g_running.swap(g_waiting);
    // The elements know their index in each list, so that Unregister() finds them there.
    for (const Ref<CanvasElement>& element : g_running) {
        if (!element) continue;
        element->m_runningIndex = element->m_waitingIndex;
        element->m_waitingIndex = CanvasElement::None;
    }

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
