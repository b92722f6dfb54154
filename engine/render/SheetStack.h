#pragma once

#include <vector>

#include "engine/base/Asset.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Material;
class Mesh;

/// Flat things that lie over each other in a fixed order, such as the pictures and texts of a window.
///
/// While it is shown, every camera sees it among the transparent things: all of it as far away as its place,
/// so that the order holds from every side.
class SheetStack {
public:
    struct Sheet {
        /// Of which the first part is drawn.
        Asset<Mesh> mesh;
        Asset<Material> material;
        /// Where it stands; its object's layer counts.
        Ref<const Transform> place;
    };
    /// Bottom to top.
    std::vector<Sheet> sheets;
    /// The user holds it, so to speak: it is drawn over all that is transparent, whose parts have no
    /// distances of their own, but for others in front that are nearer. Solid things hide it unless its
    /// materials say otherwise.
    bool inFront = false;

    SheetStack() = default;
    SheetStack(const SheetStack&) = delete;
    SheetStack& operator=(const SheetStack&) = delete;
    ~SheetStack() { Hide(); }

    void Show(const Transform& place);
    /// Takes all sheets away.
    void Hide();
    const Transform* Place() const { return m_place.Get(); }

private:
    Ref<const Transform> m_place;
};

}  // namespace engine
