#pragma once

#include <vector>

#include "engine/render/Renderer.h"

namespace engine {

/// Draws a line through points in the world: a flat band that turns to the main camera.
///
/// Its colours are multiplied with those of its material, where that one takes them. Keeps its place when
/// its object moves.
///
///     line->SetPoints({hand, target});
///     line->startColour = line->endColour = {0.3f, 0.8f, 1, 1};
class LineRenderer : public Renderer {
public:
    /// In metres. What lies between start and end changes from point to point.
    float startWidth = 0.1f, endWidth = 0.1f;
    Colour startColour = Colour::White(), endColour = Colour::White();

    const std::vector<Vector3>& Points() const { return m_points; }
    /// Fewer than two draw nothing.
    void SetPoints(std::vector<Vector3> points) { m_points = std::move(points); }

    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(LineRenderer, (Renderer), (startWidth, endWidth, startColour, endColour), (), ())

private:
    void Fill(Vector3 eye);

    std::vector<Vector3> m_points;
    /// Not the copied one: each line fills its own.
    Asset<engine::Mesh> m_band;
    std::vector<Vector3> m_vertices;
    std::vector<Vector2> m_coordinates;
    std::vector<Colour> m_colours;
    std::vector<uint32_t> m_triangles;
};

}  // namespace engine
