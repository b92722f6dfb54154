#include "content/generators/plaza/Room.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/AmbientOcclusion.h"

namespace content {

Room::Room(float from, float to, float high, float deep, Colour wall, Colour floor)
    : left(from), right(to), height(high), depth(deep) {
    const float rail = 0.95f;
    const Vector3 x{Width(), 0, 0}, z{0, 0, depth};
    const int wide = std::max(2, static_cast<int>(Width() / 0.8f));
    // Wood panels up to hip height, and painted walls above them.
    const auto walls = [&](float foot, float top, int pieces, Colour colour) {
        const Vector3 y{0, top - foot, 0};
        Add(Panel({left, foot, depth}, y, x, pieces, wide), colour);
        Add(Panel({left, foot, 0}, y, z, pieces, 3), colour);
        Add(Panel({right, foot, depth}, y, z * -1.0f, pieces, 3), colour);
    };
    walls(0, rail, 1, floor * 1.15f);
    walls(rail, height, 3, wall);
    Add(Panel({left, 0, 0}, z, x, 2, wide), floor);
    Add(Panel({left, height, 0}, x, z, wide, 2), wall * 0.9f);
    // A framed picture on each side wall.
    const Colour frame{0.34f, 0.22f, 0.15f, 1}, hills{0.42f, 0.50f, 0.50f, 1},
        evening{0.95f, 0.72f, 0.52f, 1};
    for (const bool far : {false, true}) {
        const auto sheet = [&](float out, float in, float foot, float top, Colour colour) {
            const float at = far ? right - out : left + out, from = 0.90f + in, to = 1.60f - in;
            const Vector3 up{0, top - foot, 0}, along{0, 0, to - from};
            Add(far ? Panel({at, foot, to}, up, along * -1.0f) : Panel({at, foot, from}, up, along), colour);
        };
        sheet(0.02f, 0, 1.35f, 2.05f, frame);
        sheet(0.03f, 0.06f, 1.41f, 1.68f, hills);
        sheet(0.03f, 0.06f, 1.68f, 1.99f, evening);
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
    Add(Lathe({{0.16f, 0}, {0.05f, 0.13f}, {0, 0.15f}}, 7, 50).Move({x, y, z}), shade);
    AddCard({x - 0.010f, y + 0.14f, z}, 0.020f, height - y - 0.14f, shade);
    m_bright.AddUnlit(Lathe({{0, -0.03f}, {0.07f, 0.01f}}, 7, 180).Move({x, y, z}), {1.0f, 0.94f, 0.78f, 1});
    AddLight({x, y - 0.05f, z}, {1.0f, 0.76f, 0.49f, 1});
}

void Room::BakeInto(Prop& prop, Vector3 position) {
    BakeAmbientOcclusion({&m_lit}, 0.7f, false, 24);
    for (size_t i = 0; i < m_lit.VertexCount(); ++i) {
        Colour& own = m_lit.colours[i];
        // Start with the light that the walls reflect, which is the same everywhere.
        Vector3 light{0.72f, 0.53f, 0.39f};
        for (const Bulb& lamp : m_lamps) {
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
    prop.AddUnlit(std::move(m_lit.Move(position)));
    prop.Add(m_bright, Matrix::Compose(position, {}, Vector3::One()));
}

}  // namespace content
