#pragma once

#include <vector>

#include "engine/render/Renderer.h"

/// Says where a stick runs. A component above the stick, or on its object, implements it.
class IStickDrawer {
public:
    virtual ~IStickDrawer() = default;

    /// The stick's middle line, in its own space or in the world's.
    virtual const std::vector<engine::Vector3>& GetKeyPoints() = 0;
    /// Whether the stick is seen.
    virtual bool IsValid() = 0;
};

/// Draws a round stick along a drawer's key points, as its object's renderer shows it. The mesh is made anew
/// only when the points differ.
class ControllerStick : public engine::Component {
public:
    static constexpr int Sides = 20;

    /// Radius at the first point, and the one that it goes towards.
    float startWidth = 0.1f, endWidth = 0.05f;
    /// How many points of a ring go on one height of the picture.
    int32_t circlePointCount = 10;
    /// The first `tileDistance` metres get this share of the picture's width, the rest of the stick the rest.
    float tileUV = 0.1f, tileDistance = 0.3f;
    /// Off: the key points are places in the world.
    bool useLocalPos = true;

    const engine::Asset<engine::Mesh>& stickMesh() const { return m_mesh; }

    void OnStarted() override;
    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(ControllerStick, (engine::Component),
                         (startWidth, endWidth, circlePointCount, tileUV, tileDistance, useLocalPos), (), ())

private:
    void Rebuild(const std::vector<engine::Vector3>& points);
    engine::Vector2 Coordinate(size_t ring, size_t rings, int side, float length) const;

    engine::Asset<engine::Mesh> m_mesh;
    engine::Ref<IStickDrawer> m_drawer;
    std::vector<engine::Vector3> m_lastPoints, m_vertices;
    std::vector<engine::Vector2> m_uv;
    std::vector<uint32_t> m_triangles;
};
