#pragma once

#include <vector>

#include "client/venue/pool/Atlas.h"
#include "engine/base/Matrix.h"
#include "engine/render/Mesh.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

/// People who are so far away that a picture will do: one mesh with a quad for each, all seen from about the
/// direction of one sheet. The shader plays the sheet's animations.
class BillboardPool {
public:
    /// More don't fit into 16-bit indices.
    static constexpr size_t MostPeople = 15000;

    BillboardPool(Atlas atlas, engine::Asset<engine::Texture> texture);

    void SetPlayerPosition(const engine::Vector3& position) { _playerPosition = position; }
    /// How badly somebody who stands there would be shown; very when there is no room left.
    float ViewDistance(const engine::Matrix& m) const;
    /// The quad's number; -1 when there is no room left, and once the mesh stands.
    int32_t AddUser(const engine::Matrix& m);
    /// A new object with all these people, turned to the player. Once.
    engine::SceneObject* BuildMesh();
    /// Counts from the next RefreshMesh() on.
    void SetUserState(int32_t i, int32_t aniID);
    void RefreshMesh();

private:
    void PlaceQuad(const engine::Matrix& m, engine::Vector3* corners) const;

    Atlas _atlas;
    engine::Asset<engine::Texture> _texture;
    engine::Asset<engine::Material> _material;
    engine::Asset<engine::Mesh> _mesh;
    engine::Vector3 _playerPosition, _atlasViewDirection;
    std::vector<engine::Matrix> _locations;
    /// For each corner when its animation began, and which one it is.
    std::vector<engine::Vector2> _frames;
    bool m_changed = false;
};
