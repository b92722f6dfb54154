#pragma once

#include <vector>

#include "engine/render/Renderer.h"

namespace engine {

/// Draws a line through points in world space, as a flat band that faces the main camera.
///
/// The line's colours are multiplied with the material's, if its shader reads vertex colours. The line stays
/// in its place when its object moves.
///
///     line->SetPoints({hand, target});
///     line->startColour = line->endColour = {0.3f, 0.8f, 1, 1};
class LineRenderer : public Renderer {
public:
    /// Widths at the first and last point, in metres. In between, widths and colours change by the same
    /// amount from each point to the next.
    float startWidth = 0.1f, endWidth = 0.1f;
    Colour startColour = Colour::White(), endColour = Colour::White();

    const std::vector<Vector3>& Points() const { return m_points; }
    /// Sets the points of the line. With fewer than two points, nothing is drawn.
    void SetPoints(std::vector<Vector3> points) { m_points = std::move(points); }

    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(LineRenderer, (Renderer), (startWidth, endWidth, startColour, endColour), (), ())

private:
    void UpdateMesh(Vector3 eye);

    std::vector<Vector3> m_points;
    /// The mesh that this component fills and shows. Filling `mesh` directly would be wrong: in a copied
    /// component, that's at first the original's mesh.
    Asset<engine::Mesh> m_band;
    std::vector<Vector3> m_vertices;
    std::vector<Vector2> m_uv;
    std::vector<Colour> m_colours;
    std::vector<uint32_t> m_triangles;
};

}  // namespace engine
