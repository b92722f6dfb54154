#pragma once

#include <vector>

#include "engine/render/Material.h"
#include "engine/render/Mesh.h"

namespace engine {

class Template;

/// Draws what a scene will show, once and where nobody sees it. Drivers translate a shader when something is
/// drawn with it for the first time, which would hold up the scene's first frame.
///
///     Rehearsal rehearsal(preparation->Models());
///     while (rehearsal.Step()) co_await NextFrame();
class Rehearsal {
public:
    explicit Rehearsal(const std::vector<Asset<Template>>& models);

    /// Works for a few milliseconds. False when all is through.
    bool Step();

private:
    struct Part {
        Asset<Mesh> mesh;
        Asset<Material> material;
        size_t subMesh;
    };
    std::vector<Part> m_parts;
    size_t m_next = 0;
    /// Shaders differ by whether the sun throws shadows.
    bool m_shadows = false;
};

}  // namespace engine
