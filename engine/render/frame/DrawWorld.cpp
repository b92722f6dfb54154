#include "engine/render/frame/DrawWorld.h"

#include "engine/render/Renderer.h"

namespace engine {

DrawWorld& DrawWorld::Get() {
    static DrawWorld& world = *new DrawWorld;
    return world;
}

void DrawWorld::Add(Renderer& renderer) {
    if (renderer.m_place != UINT32_MAX) return;
    renderer.m_place = static_cast<uint32_t>(m_renderers.size());
    m_renderers.push_back(&renderer);
    m_bounds.emplace_back();
    m_sources.push_back({nullptr, nullptr, 0, true, false});
}

void DrawWorld::Remove(Renderer& renderer) {
    const size_t place = renderer.m_place;
    if (place >= m_renderers.size()) return;
    m_renderers.back()->m_place = renderer.m_place;
    m_renderers[place] = m_renderers.back();
    m_bounds[place] = m_bounds.back();
    m_sources[place] = m_sources.back();
    m_renderers.pop_back();
    m_bounds.pop_back();
    m_sources.pop_back();
    renderer.m_place = UINT32_MAX;
}

void DrawWorld::NoteChange(const Renderer& renderer) {
    if (renderer.m_place < m_sources.size()) m_sources[renderer.m_place].stale = true;
}

void DrawWorld::NoteBounds(const Mesh& mesh) {
    for (Source& source : m_sources) source.stale |= source.mesh == &mesh;
}

void DrawWorld::Refresh() {
    for (size_t i = 0; i < m_sources.size(); ++i) {
        const Source& source = m_sources[i];
        const Transform* anchor = source.anchor.Get();
        if (source.stale || !anchor || anchor->Version() != source.version) Update(i);
    }
}

void DrawWorld::Update(size_t place) {
    const Renderer& renderer = *m_renderers[place];
    Transform& anchor = renderer.Anchor();
    const Mesh* mesh = renderer.Mesh().Get();
    if (mesh) mesh->watched = true;
    const Matrix& world = anchor.WorldMatrix();
    m_bounds[place] = mesh ? mesh->GetBounds().Moved(world) : Bounds{world.Position(), {}};
    const Vector3 x = world.Direction(Vector3::Right()), y = world.Direction(Vector3::Up());
    const bool mirrored = Dot(Cross(x, y), world.Direction(Vector3::Forward())) < 0;
    m_sources[place] = {&anchor, mesh, anchor.Version(), false, mirrored};
}

}  // namespace engine
