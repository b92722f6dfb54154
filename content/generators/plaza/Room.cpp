#include "content/generators/plaza/Room.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/AmbientOcclusion.h"

namespace content {

Room::Room(float from, float to, float high, float deep, Colour wall, Colour floor)
    : left(from), right(to), height(high), depth(deep) {
    const Vector3 x{Width(), 0, 0}, z{0, 0, depth};
    // Divide all surfaces into pieces, because light is stored for each vertex.
    const int wide = std::max(2, static_cast<int>(Width() / 0.8f));
    const auto addWalls = [&](float foot, float top, int pieces, Colour colour) {
        const Vector3 y{0, top - foot, 0};
        Add(Panel({left, foot, depth}, y, x, pieces, wide), colour);
        Add(Panel({left, foot, 0}, y, z, pieces, 3), colour);
        Add(Panel({right, foot, depth}, y, z * -1.0f, pieces, 3), colour);
    };
    // Wood panels up to hip height, and painted walls above them.
    const float hip = 0.95f;
    addWalls(0, hip, 1, floor * 1.15f);
    addWalls(hip, height, 3, wall);

    // The floor and the ceiling.
    Add(Panel({left, 0, 0}, z, x, 2, wide), floor);
    Add(Panel({left, height, 0}, x, z, wide, 2), wall * 0.9f);

    AddPictures();
}

/// Adds a framed picture of hills in the evening to each side wall.
void Room::AddPictures() {
    const Colour frame{0.34f, 0.22f, 0.15f, 1}, hills{0.42f, 0.50f, 0.50f, 1},
        evening{0.95f, 0.72f, 0.52f, 1};
    for (const bool isRight : {false, true}) {
        // Adds a rectangle `out` metres in front of the wall. It is narrower than the frame by `in` metres at
        // each end.
        const auto addSheet = [&](float out, float in, float foot, float top, Colour colour) {
            const float x = isRight ? right - out : left + out, from = 0.90f + in, to = 1.60f - in;
            const Vector3 up{0, top - foot, 0}, along{0, 0, to - from};
            Add(isRight ? Panel({x, foot, to}, up, along * -1.0f) : Panel({x, foot, from}, up, along),
                colour);
        };
        addSheet(0.02f, 0, 1.35f, 2.05f, frame);
        addSheet(0.03f, 0.06f, 1.41f, 1.68f, hills);
        addSheet(0.03f, 0.06f, 1.68f, 1.99f, evening);
    }
}

void Room::Add(Surface surface, Colour colour) {
    surface.coordinates.clear();
    for (Colour& own : surface.colours) own = own * colour;
    m_lit.Append(surface);
}

void Room::AddBox(Vector3 low, Vector3 high, Colour colour) {
    const Vector3 size = high - low, x{size.x, 0, 0}, y{0, size.y, 0}, z{0, 0, size.z};
    Surface box = Panel(low, y, x);
    box.Append(Panel(low + z, y, z * -1.0f)).Append(Panel(low + x, y, z)).Append(Panel(low + y, z, x));
    Add(std::move(box), colour);
}

void Room::AddCard(Vector3 low, float width, float high, Colour colour) {
    Add(Panel(low, {0, high, 0}, {width, 0, 0}), colour);
}

void Room::AddLamp(float x, float z, float y, Colour shade) {
    // The shade, and the cord up to the ceiling.
    Add(Lathe({{0.16f, 0}, {0.05f, 0.13f}, {0, 0.15f}}, 7, 50).Move({x, y, z}), shade);
    AddCard({x - 0.010f, y + 0.14f, z}, 0.020f, height - y - 0.14f, shade);
    // The bulb, and its light.
    m_bright.AddUnlit(Lathe({{0, -0.03f}, {0.07f, 0.01f}}, 7, 180).Move({x, y, z}), {1.0f, 0.94f, 0.78f, 1});
    AddLight({x, y - 0.05f, z}, {1.0f, 0.76f, 0.49f, 1});
}

void Room::BakeInto(Prop& prop, Vector3 position) {
    BakeLight();
    RemoveHiddenTriangles();
    m_lit.Move(position);
    prop.AddUnlit(std::move(m_lit));
    prop.Add(m_bright, Matrix::Compose(position, {}, Vector3::One()));
}

void Room::BakeLight() {
    // Store in the alpha of each vertex colour how much light reaches the vertex past the things around it.
    constexpr float Reach = 0.7f;
    constexpr bool OnGround = false;
    constexpr int Rays = 24;
    BakeAmbientOcclusion({&m_lit}, Reach, OnGround, Rays);

    for (size_t i = 0; i < m_lit.VertexCount(); ++i) {
        Colour& own = m_lit.colours[i];
        // Start with the light that the walls reflect, which is the same everywhere.
        Vector3 light{0.72f, 0.53f, 0.39f};
        for (const Bulb& lamp : m_lamps) {
            // `away`: square of the distance, with which the light gets weaker.
            const Vector3 way = lamp.position - m_lit.positions[i];
            const float away = way.SquaredLength();
            const float facing = std::max(Dot(way, m_lit.normals[i]) / std::sqrt(away + 1e-4f), 0.0f);
            light += Vector3{lamp.colour.r, lamp.colour.g, lamp.colour.b} *
                     ((0.5f + 1.5f * facing) / (0.55f + away));
        }
        // Compress bright values, so that bright places don't turn white too soon.
        const auto shown = [&](float colour, float lit) {
            const float sum = colour * lit * own.a;
            return sum / (1 + 0.22f * sum);
        };
        own = {shown(own.r, light.x), shown(own.g, light.y), shown(own.b, light.z), 1};
    }
}

void Room::RemoveHiddenTriangles() {
    // Leave out triangles that face away from the windows. From outside, some of them would be visible, but
    // only from close to the house and as a thin line.
    std::vector<uint32_t> shown;
    for (size_t t = 0; t < m_lit.triangles.size(); t += 3) {
        const uint32_t* corner = &m_lit.triangles[t];
        const Vector3 a = m_lit.positions[corner[0]];
        const Vector3 front = Unit(Cross(m_lit.positions[corner[1]] - a, m_lit.positions[corner[2]] - a));
        if (front.z < 0.6f) shown.insert(shown.end(), corner, corner + 3);
    }
    m_lit = m_lit.ExtractTriangles(shown);
}

}  // namespace content
