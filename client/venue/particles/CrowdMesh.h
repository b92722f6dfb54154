#pragma once

#include <cstdint>
#include <vector>

#include "engine/render/Renderer.h"
#include "engine/render/Texture.h"

/// A mesh that draws people on their seats. Each person is a triangle that stands on one corner and shows the
/// lower left half of a cell of a sprite sheet. The cell's lower left corner is at the person's foot, its
/// diagonal is the triangle's upper edge.
class CrowdMesh {
public:
    /// Each person is drawn on a single triangle. These are its dimensions in metres, at scale 1. `forward`:
    /// how far its upper edge leans towards the stage.
    struct TriangleSize {
        float height = 1.92f, forward = 0.44f, halfWidth = 0.47f;
    };

    CrowdMesh() = default;
    /// Creates the mesh for a number of people and sets it on `renderer`, whose material is switched to alpha
    /// blending. `sheet`: the sprite sheet with pictures of people. If it's null, nobody is shown, since the
    /// triangles would be black. Place() and SetCell() fill the mesh.
    CrowdMesh(engine::Renderer& renderer, const engine::Asset<engine::Texture>& sheet, size_t people);

    /// Moves a person to a seat, and lifts them by `rise` metres. `seat` has the axes of the hall: x points
    /// to the side, y to the back, z upwards. Takes effect with the next Apply().
    void Place(size_t person, const engine::Vector3& seat, float scale, const TriangleSize& triangle,
               float rise = 0);
    /// Sets the cell of the sprite sheet that shows a person: its left and bottom edge, and its size, in
    /// texture coordinates. Takes effect with the next Apply().
    void SetCell(size_t person, float left, float bottom, float width, float height);
    /// Applies all changes since the last call to the mesh.
    void Apply();

private:
    /// Each person is a triangle.
    static constexpr uint32_t CornersPerPerson = 3;

    engine::Asset<engine::Mesh> m_mesh;
    /// For each corner of each triangle: its position, and its texture coordinates in the sprite sheet.
    std::vector<engine::Vector3> m_positions;
    std::vector<engine::Vector2> m_textureCoordinates;
    /// Whether `m_textureCoordinates` has changed since the last Apply().
    bool m_textureCoordinatesChanged = false;
};
