#include "engine/render/Shapes.h"

#include <numbers>

namespace engine::shapes {

namespace {

/// The vertex lists and triangles of a mesh under construction.
struct MeshBuilder {
    std::vector<Vector3> positions, normals;
    std::vector<Vector2> coordinates;
    std::vector<uint32_t> triangles;

    Asset<Mesh> Make(const char* name) const {
        const auto mesh = Asset<Mesh>::Make(name);
        mesh->SetVertices(positions);
        mesh->SetNormals(normals);
        mesh->SetUv(coordinates);
        mesh->SetTriangles(triangles);
        return mesh;
    }
};

}  // namespace

Asset<Mesh> Ball() {
    // A grid of vertices, with `Rings` rows of `Sides` squares from the lowest point to the highest.
    constexpr uint32_t Sides = 24, Rings = 12;
    MeshBuilder ball;
    for (uint32_t ring = 0; ring <= Rings; ++ring) {
        for (uint32_t side = 0; side <= Sides; ++side) {
            const float u = static_cast<float>(side) / Sides, v = static_cast<float>(ring) / Rings;
            const float longitude = u * 2 * std::numbers::pi_v<float>;
            const float latitude = v * std::numbers::pi_v<float>;  // from 0 at the lowest point
            const Vector3 out{std::sin(latitude) * std::cos(longitude), -std::cos(latitude),
                              std::sin(latitude) * std::sin(longitude)};
            ball.positions.push_back(out * 0.5f);
            ball.normals.push_back(out);
            ball.coordinates.push_back({u, v});

            // Add the square between this vertex and the next ones, unless it's at the end of the grid.
            if (ring == Rings || side == Sides) continue;
            const uint32_t low = ring * (Sides + 1) + side, high = low + Sides + 1;
            ball.triangles.insert(ball.triangles.end(), {low, high, low + 1, low + 1, high, high + 1});
        }
    }
    return ball.Make("Ball");
}

Asset<Mesh> Cube() {
    MeshBuilder cube;
    // Each face has its own four vertices, because their normals differ from those of the other faces. `out`:
    // the direction in which a face looks.
    for (const Vector3 out : {Vector3{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}}) {
        const Vector3 up = out.y == 0 ? Vector3::Up() : Vector3::Forward(), right = Cross(out, up);
        const auto first = static_cast<uint32_t>(cube.positions.size());
        for (const Vector2 corner : {Vector2{0, 0}, {0, 1}, {1, 0}, {1, 1}}) {
            cube.positions.push_back((out + right * (corner.x * 2 - 1) + up * (corner.y * 2 - 1)) * 0.5f);
            cube.normals.push_back(out);
            cube.coordinates.push_back(corner);
        }
        cube.triangles.insert(cube.triangles.end(),
                              {first, first + 1, first + 2, first + 2, first + 1, first + 3});
    }
    return cube.Make("Cube");
}

Asset<Mesh> Square() {
    MeshBuilder square;
    square.positions = {{-0.5f, -0.5f, 0}, {-0.5f, 0.5f, 0}, {0.5f, -0.5f, 0}, {0.5f, 0.5f, 0}};
    square.normals.assign(4, {0, 0, -1});
    square.coordinates = {{0, 0}, {0, 1}, {1, 0}, {1, 1}};
    square.triangles = {0, 1, 2, 2, 1, 3};
    return square.Make("Square");
}

}  // namespace engine::shapes
