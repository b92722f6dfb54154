#pragma once

#include <vector>

#include "client/venue/pool/Atlas.h"
#include "engine/base/Matrix.h"
#include "engine/render/Mesh.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

/// Draws distant people as billboards: one mesh with a quad for each person. All quads use the same sprite
/// sheet, so add only people who are seen from about the direction of that sheet. The shader plays the
/// sheet's animations.
class BillboardPool {
public:
    /// Maximum number of people. It keeps the mesh small enough for 16-bit indices.
    static constexpr size_t MostPeople = 15000;

    BillboardPool(Atlas atlas, engine::Asset<engine::Texture> texture);

    void SetPlayerPosition(const engine::Vector3& position) { _playerPosition = position; }
    /// Returns how badly the sprite sheet fits the person on a seat: the difference between the direction
    /// from which the player sees the person and that of the sheet. Returns 1e8 if the pool is full.
    float ViewDistance(const engine::Matrix& seatMatrix) const;
    /// Adds a person and returns the index to pass to SetUserState(). Returns -1 if the pool is full, or if
    /// BuildMesh() has been called.
    int32_t AddUser(const engine::Matrix& seatMatrix);
    /// Creates an object that shows all people, turned to the player. Call this only once, after adding
    /// everybody.
    engine::SceneObject* BuildMesh();
    /// Starts one of the sheet's animations for a person. `person`: the index that AddUser() has returned.
    /// `animation`: index in the description of the sprite sheet. Takes effect with the next RefreshMesh().
    void SetUserState(int32_t person, int32_t animation);
    /// Passes the animations that SetUserState() has started to the mesh.
    void RefreshMesh();

private:
    void PlaceQuad(const engine::Matrix& seatMatrix, engine::Vector3* corners) const;
    void CreateMesh();

    Atlas _atlas;
    engine::Asset<engine::Texture> _texture;
    engine::Asset<engine::Material> _material;
    engine::Asset<engine::Mesh> _mesh;
    engine::Vector3 _playerPosition, _atlasViewDirection;
    /// Positions and rotations of all people, in the order in which they were added.
    std::vector<engine::Matrix> _people;
    /// For each vertex: the time at which its animation began, and the animation's index.
    std::vector<engine::Vector2> _animationStarts;
    /// Whether `_animationStarts` has changed since the mesh was updated.
    bool m_changed = false;
};
