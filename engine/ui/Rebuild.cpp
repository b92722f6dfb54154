#include "engine/ui/Rebuild.h"

#include <algorithm>
#include <vector>

#include "engine/base/Log.h"

namespace engine::ui {

namespace {

struct Waiting {
    Ref<Component> component;
    CanvasElement* element;
};

// Both keep their memory from frame to frame.
std::vector<Waiting> g_waiting, g_running;

}  // namespace

void CanvasRebuild::Register(Component& component, CanvasElement& element) {
    if (element.m_registered) return;
    element.m_registered = true;
    g_waiting.push_back({&component, &element});
}

void CanvasRebuild::Unregister(CanvasElement& element) {
    element.m_registered = false;
    std::erase_if(g_waiting, [&](const Waiting& entry) { return entry.element == &element; });
    for (Waiting& entry : g_running) {
        if (entry.element == &element) entry.component = nullptr;
    }
}

bool CanvasRebuild::Idle() { return g_waiting.empty(); }

void CanvasRebuild::Run() {
    g_running.swap(g_waiting);
    for (const Waiting& entry : g_running) {
        if (entry.component) entry.element->m_registered = false;
    }
    for (const RebuildStage stage : {RebuildStage::PreRender, RebuildStage::LatePreRender}) {
        for (size_t i = 0; i < g_running.size(); ++i) {
            if (g_running[i].component)
                Guarded("Canvas rebuild", [&] { g_running[i].element->Rebuild(stage); });
        }
    }
    g_running.clear();
}

}  // namespace engine::ui
