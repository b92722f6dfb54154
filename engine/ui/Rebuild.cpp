#include "engine/ui/Rebuild.h"

#include <vector>

#include "engine/base/Log.h"

namespace engine::ui {

namespace {

// Both keep their memory from frame to frame.
std::vector<Ref<CanvasElement>> g_waiting, g_running;

}  // namespace

void CanvasRebuild::Add(CanvasElement& element, Ref<CanvasElement> entry) {
    element.m_waits = static_cast<uint32_t>(g_waiting.size());
    g_waiting.push_back(entry);
}

void CanvasRebuild::Unregister(CanvasElement& element) {
    if (element.m_waits != CanvasElement::None) g_waiting[element.m_waits] = nullptr;
    if (element.m_runs != CanvasElement::None) g_running[element.m_runs] = nullptr;
    element.m_waits = element.m_runs = CanvasElement::None;
}

bool CanvasRebuild::Idle() { return g_waiting.empty(); }

void CanvasRebuild::Run() {
    g_running.swap(g_waiting);
    for (const Ref<CanvasElement>& element : g_running) {
        if (element) element->m_runs = std::exchange(element->m_waits, CanvasElement::None);
    }
    for (const RebuildStage stage : {RebuildStage::PreRender, RebuildStage::LatePreRender}) {
        for (size_t i = 0; i < g_running.size(); ++i) {
            if (g_running[i]) Guarded("Canvas rebuild", [&] { g_running[i]->Rebuild(stage); });
        }
    }
    for (const Ref<CanvasElement>& element : g_running) {
        if (element) element->m_runs = CanvasElement::None;
    }
    g_running.clear();
}

}  // namespace engine::ui
