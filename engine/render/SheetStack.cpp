#include "engine/render/SheetStack.h"

#include "engine/render/Material.h"
#include "engine/render/Mesh.h"
#include "engine/render/frame/DrawWorld.h"

namespace engine {

void SheetStack::Show(const Transform& place) {
    // WasSet() also returns true if the transform was destroyed meanwhile. The stack is still listed then.
    const bool isListed = m_place.WasSet();
    if (!isListed) DrawWorld::Get().stacks.push_back(this);
    m_place = &place;
}

void SheetStack::Hide() {
    sheets.clear();
    if (!m_place.WasSet()) return;
    m_place = nullptr;
    std::erase(DrawWorld::Get().stacks, this);
}

}  // namespace engine
