#pragma once

#include "content/generators/plaza/Signs.h"

namespace content {

/// What one sees through a shop's windows: a room with its wares.
///
/// Nothing lights it while the client runs. Its lamps are counted when it is made, and it is drawn as bright
/// as that left it, which costs next to nothing and looks the same from every side. x runs from `left` to
/// `right` along the window, y from the floor up, z from the panes into the house.
class Room {
public:
    Room(float left, float right, float height, float depth, Colour wall, Colour floor);

    const float left, right, height, depth;
    float Width() const { return right - left; }

    void Add(Surface surface, Colour colour);
    /// A box without the sides that nobody sees: its back and its foot.
    void Box(Vector3 low, Vector3 high, Colour colour);
    /// The front of something flat.
    void Card(Vector3 low, float width, float height, Colour colour);
    /// Something that glows by itself.
    void Add(const Prop& bright, Vector3 place) {
        m_bright.Add(bright, Matrix::Place(place, {}, Vector3::One()));
    }
    /// Light without a lamp to be seen.
    void Light(Vector3 place, Colour colour) { m_lamps.push_back({place, colour}); }
    /// A shade on a cord below the ceiling.
    void Lamp(float x, float z, float y, Colour shade);

    /// Counts the light and puts everything into the prop.
    void Finish(Prop& prop, Vector3 place);

private:
    struct Bulb {
        Vector3 place;
        Colour colour;
    };

    Surface m_lit;
    Prop m_bright;
    std::vector<Bulb> m_lamps;
};

/// Fills the room with what the trade sells.
void Furnish(Room& room, Trade trade, uint32_t seed);

}  // namespace content
