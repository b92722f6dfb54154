#include "engine/render/SheetStack.h"

#include "engine/render/Material.h"
#include "engine/render/Mesh.h"
#include "engine/render/frame/DrawWorld.h"

namespace engine {

void SheetStack::Show(const Transform& anchor) {
    // WasSet() also returns true if the transform was destroyed meanwhile. The stack is still listed then.
    const bool isListed = m_anchor.WasSet();
    if (!isListed) DrawWorld::Get().stacks.push_back(this);
    m_anchor = &anchor;
}

void SheetStack::Hide() {
    sheets.clear();
    const bool isListed = m_anchor.WasSet();
    if (!isListed) return;
    m_anchor = nullptr;
    std::erase(DrawWorld::Get().stacks, this);
}

}  // namespace engine
