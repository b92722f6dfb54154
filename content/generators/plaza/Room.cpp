#include "content/generators/plaza/Room.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/AmbientOcclusion.h"

namespace content {

/// Builds the empty room, with a picture on each side wall. The lower part of the walls has the floor's
/// colour.
Room::Room(float leftX, float rightX, float roomHeight, float roomDepth, Colour wall, Colour floor)
    : left(leftX), right(rightX), height(roomHeight), depth(roomDepth) {
    const Vector3 across{Width(), 0, 0}, inwards{0, 0, depth};
    // Divide all surfaces into pieces, because light is stored for each vertex.
    const int piecesAcross = std::max(2, static_cast<int>(Width() / 0.8f));

    // Adds the back wall and both side walls, from the height `foot` up to `top`. The right wall begins at
    // the back instead of at the windows, so that its front faces the room.
    const auto addWalls = [&](float foot, float top, int piecesUp, Colour colour) {
        const Vector3 up{0, top - foot, 0};
        Add(Panel({left, foot, depth}, up, across, piecesUp, piecesAcross), colour);
        Add(Panel({left, foot, 0}, up, inwards, piecesUp, /*rows=*/3), colour);
        Add(Panel({right, foot, depth}, up, inwards * -1.0f, piecesUp, /*rows=*/3), colour);
    };
    // Wood panels up to hip height, and painted walls above them.
    const float hipHeight = 0.95f;
    addWalls(0, hipHeight, /*piecesUp=*/1, floor * 1.15f);
    addWalls(hipHeight, height, /*piecesUp=*/3, wall);

    // The floor and the ceiling.
    Add(Panel({left, 0, 0}, inwards, across, /*pieces=*/2, piecesAcross), floor);
    Add(Panel({left, height, 0}, across, inwards, piecesAcross, /*rows=*/2), wall * 0.9f);

    AddPictures();
}

/// Adds a framed picture of hills in the evening to each side wall.
void Room::AddPictures() {
    const Colour frame{0.34f, 0.22f, 0.15f, 1}, hills{0.42f, 0.50f, 0.50f, 1}, sky{0.95f, 0.72f, 0.52f, 1};
    for (const bool isRight : {false, true}) {
        // Adds an upright rectangle that faces the room, `distance` metres in front of the wall. It reaches
        // from the height `foot` up to `top`. It is narrower than the frame by `inset` metres at each end.
        const auto addSheet = [&](float distance, float inset, float foot, float top, Colour colour) {
            const float x = isRight ? right - distance : left + distance, frontZ = 0.90f + inset,
                        backZ = 1.60f - inset;
            const Vector3 up{0, top - foot, 0}, along{0, 0, backZ - frontZ};
            Add(isRight ? Panel({x, foot, backZ}, up, along * -1.0f) : Panel({x, foot, frontZ}, up, along),
                colour);
        };
        addSheet(0.02f, /*inset=*/0, 1.35f, 2.05f, frame);
        addSheet(0.03f, /*inset=*/0.06f, 1.41f, 1.68f, hills);
        addSheet(0.03f, /*inset=*/0.06f, 1.68f, 1.99f, sky);
    }
}

void Room::Add(Surface surface, Colour colour) {
    surface.coordinates.clear();  // nothing in the room has a texture
    for (Colour& vertexColour : surface.colours) vertexColour = vertexColour * colour;
    m_litSurface.Append(surface);
}

/// Adds a box without its back and its bottom, which nobody can see.
void Room::AddBox(Vector3 low, Vector3 high, Colour colour) {
    const Vector3 size = high - low, x{size.x, 0, 0}, y{0, size.y, 0}, z{0, 0, size.z};
    Surface box = Panel(low, y, x);
    box.Append(Panel(low + z, y, z * -1.0f)).Append(Panel(low + x, y, z)).Append(Panel(low + y, z, x));
    Add(std::move(box), colour);
}

/// Adds an upright rectangle that faces the windows of the room.
void Room::AddCard(Vector3 low, float width, float cardHeight, Colour colour) {
    Add(Panel(low, {0, cardHeight, 0}, {width, 0, 0}), colour);
}

/// Adds a lamp that hangs from the ceiling on a cord, and its light. `y`: height of the lower edge of its
/// shade.
void Room::AddLamp(float x, float z, float y, Colour shade) {
    // The shade, and the cord up to the ceiling.
    Add(Lathe({{0.16f, 0}, {0.05f, 0.13f}, {0, 0.15f}}, /*sides=*/7, /*creaseDegrees=*/50).Move({x, y, z}),
        shade);
    AddCard({x - 0.010f, y + 0.14f, z}, 0.020f, height - y - 0.14f, shade);
    // The bulb, and its light.
    m_glowingProp.AddUnlit(
        Lathe({{0, -0.03f}, {0.07f, 0.01f}}, /*sides=*/7, /*creaseDegrees=*/180).Move({x, y, z}),
        {1.0f, 0.94f, 0.78f, 1});
    AddLight({x, y - 0.05f, z}, {1.0f, 0.76f, 0.49f, 1});
}

/// Computes the lighting and adds the room to `prop`. Call this only once, after adding everything else.
void Room::BakeInto(Prop& prop, Vector3 position) {
    BakeLight();
    RemoveHiddenTriangles();
    m_litSurface.Move(position);
    prop.AddUnlit(std::move(m_litSurface));  // its colours contain the light already
    prop.Add(m_glowingProp, Matrix::Compose(position, {}, Vector3::One()));
}

/// Multiplies the vertex colours by the light that reaches the vertices.
void Room::BakeLight() {
    // Store in the alpha of each vertex colour how much light reaches the vertex past the things around it.
    constexpr float Reach = 0.7f;
    constexpr bool OnGround = false;  // the room has a floor of its own
    constexpr int Rays = 24;
    BakeAmbientOcclusion({&m_litSurface}, Reach, OnGround, Rays);

    for (size_t i = 0; i < m_litSurface.VertexCount(); ++i) {
        Colour& vertexColour = m_litSurface.colours[i];
        // Start with the light that the walls reflect, which is the same everywhere.
        Vector3 light{0.72f, 0.53f, 0.39f};
        for (const Light& source : m_lights) {
            // Light gets weaker with the square of the distance. `facing`: 1 if the surface faces the light,
            // 0 if it faces away from it.
            const Vector3 toSource = source.position - m_litSurface.positions[i];
            const float squaredDistance = toSource.SquaredLength();
            const float facing =
                std::max(Dot(toSource, m_litSurface.normals[i]) / std::sqrt(squaredDistance + 1e-4f), 0.0f);
            light += Vector3{source.colour.r, source.colour.g, source.colour.b} *
                     ((0.5f + 1.5f * facing) / (0.55f + squaredDistance));
        }
        // Compress bright values, so that bright places don't turn white too soon. `vertexColour.a` is the
        // share of the light that the things around let through.
        const auto litChannel = [&](float channel, float channelLight) {
            const float product = channel * channelLight * vertexColour.a;
            return product / (1 + 0.22f * product);
        };
        vertexColour = {litChannel(vertexColour.r, light.x), litChannel(vertexColour.g, light.y),
                        litChannel(vertexColour.b, light.z), 1};
    }
}

/// Removes triangles that face the back of the room, since people see it only through the windows. From close
/// to the house, some of these triangles would be visible, but only as a thin line.
void Room::RemoveHiddenTriangles() {
    std::vector<uint32_t> visible;
    for (size_t t = 0; t < m_litSurface.triangles.size(); t += 3) {
        const uint32_t* corner = &m_litSurface.triangles[t];
        const Vector3 a = m_litSurface.positions[corner[0]];
        const Vector3 normal =
            Unit(Cross(m_litSurface.positions[corner[1]] - a, m_litSurface.positions[corner[2]] - a));
        const bool isVisible = normal.z < 0.6f;  // z runs from the windows to the back
        if (isVisible) visible.insert(visible.end(), corner, corner + 3);
    }
    m_litSurface = m_litSurface.ExtractTriangles(visible);
}

}  // namespace content
