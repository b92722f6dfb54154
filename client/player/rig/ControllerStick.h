#pragma once

#include <vector>

#include "engine/render/Renderer.h"

/// Interface that gives a ControllerStick its path. Implement it in a component on the stick's object or
/// above it.
class IStickDrawer {
public:
    virtual ~IStickDrawer() = default;

    /// Returns the points of the stick's centre line, in local space or in world space; see
    /// ControllerStick::useLocalPos.
    virtual const std::vector<engine::Vector3>& GetKeyPoints() = 0;
    /// Returns whether the stick is visible.
    virtual bool IsValid() = 0;
};

/// Draws a round stick along the key points of an IStickDrawer, with the renderer on the same object.
/// Rebuilds the mesh only when the points change.
class ControllerStick : public engine::Component {
public:
    static constexpr int Sides = 20;

    /// The stick's radius at its first point, and the radius that it approaches towards its last point.
    float startWidth = 0.1f, endWidth = 0.05f;
    /// Number of sides after which the texture repeats around the stick. With 10 of the 20 `Sides`, the
    /// texture appears twice.
    int32_t circlePointCount = 10;
    /// The first `tileDistance` metres of the stick show the left part of the texture, and the rest of the
    /// stick shows the right part. `tileUV`: width of the left part, as a share of the texture's width.
    float tileUV = 0.1f, tileDistance = 0.3f;
    /// Whether the key points are in the stick's local space. If false, they are in world space, and the
    /// stick's object must not be rotated or scaled.
    bool useLocalPos = true;

    const engine::Asset<engine::Mesh>& stickMesh() const { return m_mesh; }

    void OnStarted() override;
    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(ControllerStick, (engine::Component),
                         (startWidth, endWidth, circlePointCount, tileUV, tileDistance, useLocalPos), (), ())

private:
    void Rebuild(const std::vector<engine::Vector3>& points);
    void PlaceRing(const std::vector<engine::Vector3>& points, size_t ring, engine::Vector3 origin);
    void ConnectToNextRing(size_t ring);
    engine::Vector2 TextureCoordinate(size_t ring, size_t rings, int side, float length) const;

    engine::Asset<engine::Mesh> m_mesh;
    engine::Ref<IStickDrawer> m_path;
    /// The key points for which the mesh was built.
    std::vector<engine::Vector3> m_lastPoints;
    /// Vertices, texture coordinates and triangles of the mesh. Their memory is used again for each mesh.
    std::vector<engine::Vector3> m_vertices;
    std::vector<engine::Vector2> m_uv;
    std::vector<uint32_t> m_triangles;
};
