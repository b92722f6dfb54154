#pragma once

#include <cstdint>
#include <vector>

#include "engine/render/Geometry.h"
#include "engine/scene/Transform.h"

namespace engine {

class Camera;
class Light;
class Mesh;
class Renderer;
class Sky;

/// All that can be drawn now: enabled renderers with their bounds side by side, and cameras, lights and
/// skies.
///
/// Works without a graphics card. Main thread only.
class DrawWorld {
public:
    static DrawWorld& Get();

    void Add(Renderer& renderer);
    void Remove(Renderer& renderer);
    /// The renderer has another mesh or anchor.
    void NoteChange(const Renderer& renderer);
    /// The mesh has other bounds, or is gone.
    void NoteBounds(const Mesh& mesh);

    /// Brings the bounds of all that moved up to date.
    void Refresh();

    size_t Count() const { return m_renderers.size(); }
    Renderer& At(size_t place) const { return *m_renderers[place]; }
    const Bounds& BoundsAt(size_t place) const { return m_bounds[place]; }
    /// An odd number of the scales above it is negative, so that its triangles run the other way.
    bool MirroredAt(size_t place) const { return m_sources[place].mirrored; }

    // In the order in which they were enabled.
    std::vector<Camera*> cameras;
    std::vector<Light*> lights;
    std::vector<Sky*> skies;

private:
    /// What a renderer's bounds were worked out from.
    struct Source {
        Ref<Transform> anchor;
        const Mesh* mesh;
        uint32_t version;
        bool stale, mirrored;
    };
    void Update(size_t place);

    std::vector<Renderer*> m_renderers;
    std::vector<Bounds> m_bounds;
    std::vector<Source> m_sources;
};

}  // namespace engine
