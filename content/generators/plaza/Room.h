#pragma once

#include "content/generators/plaza/Signs.h"

namespace content {

/// The room behind a shop's windows, with the goods in it.
///
/// Its lighting is computed here and stored in the vertex colours. This way, the client needs no lights to
/// draw the room, and the brightness is the same from all sides.
///
/// x runs from `left` to `right` along the windows, y upwards from the floor, and z from the windows into the
/// house.
class Room {
public:
    Room(float left, float right, float height, float depth, Colour wall, Colour floor);

    const float left, right, height, depth;
    float Width() const { return right - left; }

    void Add(Surface surface, Colour colour);
    /// Adds a box without its back and its bottom, which nobody can see.
    void AddBox(Vector3 low, Vector3 high, Colour colour);
    /// Adds an upright rectangle that faces the windows of the room.
    void AddCard(Vector3 low, float width, float height, Colour colour);
    /// Adds a prop that glows by itself. It doesn't light the room: call AddLight() for that.
    void Add(const Prop& glowing, Vector3 position) {
        m_glowingProp.Add(glowing, Matrix::Compose(position, {}, Vector3::One()));
    }
    /// Adds a light without a visible lamp.
    void AddLight(Vector3 position, Colour colour) { m_lights.push_back({position, colour}); }
    /// Adds a lamp that hangs from the ceiling on a cord, and its light. `y`: height of the lower edge of its
    /// shade.
    void AddLamp(float x, float z, float y, Colour shade);

    /// Computes the lighting and adds the room to `prop`. Call this only once, after adding everything else.
    void BakeInto(Prop& prop, Vector3 position);

private:
    struct Light {
        Vector3 position;
        Colour colour;
    };

    void AddPictures();
    /// Multiplies the vertex colours by the light that reaches the vertices.
    void BakeLight();
    void RemoveHiddenTriangles();

    /// Everything that the lights shine on.
    Surface m_litSurface;
    /// Everything that glows by itself.
    Prop m_glowingProp;
    std::vector<Light> m_lights;
};

/// Fills the room with lamps and with the goods of a trade.
void Furnish(Room& room, Trade trade, uint32_t seed);

}  // namespace content
