#pragma once

#include <vector>

#include "engine/base/Asset.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Material;
class Mesh;

/// Flat meshes that are drawn on top of each other in a fixed order, such as the pictures and
/// texts of a window.
///
/// While the stack is shown, every camera draws it among the transparent objects. All its sheets count as
/// equally far away, so that their order is the same from every side.
class SheetStack {
public:
    struct Sheet {
        /// Only the first sub-mesh is drawn.
        Asset<Mesh> mesh;
        Asset<Material> material;
        /// Position of the sheet. The layer of this transform's object decides which cameras see the sheet.
        Ref<const Transform> place;
    };
    /// The sheets in drawing order: each covers the ones before it.
    std::vector<Sheet> sheets;
    /// True to draw the stack over all other transparent objects, for example for a window that the user
    /// holds. Otherwise, a transparent object that is partly behind the stack could cover it, because each
    /// object is sorted by a single distance. If several stacks have `inFront`, the nearest one is on top.
    /// Opaque objects still hide the stack, unless its materials turn off the depth test.
    bool inFront = false;

    SheetStack() = default;
    SheetStack(const SheetStack&) = delete;
    SheetStack& operator=(const SheetStack&) = delete;
    ~SheetStack() { Hide(); }

    /// Draws the stack from now on. It's sorted among the transparent objects by the distance of `anchor`.
    void Show(const Transform& anchor);
    /// Removes all sheets and stops drawing the stack.
    void Hide();
    const Transform* Anchor() const { return m_anchor.Get(); }

private:
    Ref<const Transform> m_anchor;
};

}  // namespace engine
