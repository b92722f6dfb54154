#pragma once

#include <vector>

#include "engine/render/Renderer.h"
#include "engine/render/Texture.h"

/// People on seats as triangles that stand on their tips, each with a cell of a picture sheet: its lower left
/// corner at the foot, its diagonal at the upper edge.
class Triangles {
public:
    /// Of one person of size 1.
    struct Form {
        float height = 1.92f, forward = 0.44f, halfWidth = 0.47f;
    };

    Triangles() = default;
    /// Shows so many people on the renderer, whose material becomes one that lets see through. Without a
    /// sheet they would be black: then nobody is shown.
    Triangles(engine::Renderer& renderer, const engine::Asset<engine::Texture>& sheet, size_t people);

    /// On a seat in the hall's own axes: across, backwards, upwards.
    void Place(size_t person, const engine::Vector3& seat, float scale, const Form& form, float rise = 0);
    /// The cell's left and bottom edge, and its size.
    void Show(size_t person, float left, float bottom, float width, float height);
    /// Hands over what changed since the last time.
    void Apply();

private:
    engine::Asset<engine::Mesh> m_mesh;
    std::vector<engine::Vector3> m_corners;
    std::vector<engine::Vector2> m_cells;
    bool m_cellsChanged = false;
};
