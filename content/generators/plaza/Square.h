#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// A prop at its place; the turn is about the upright axis, in degrees.
struct Placement {
    std::string prop;
    Vector3 position;
    float turn = 0;
    float scale = 1;

    Matrix Place() const {
        return Matrix::Place(position, Quaternion::Euler({0, turn, 0}), Vector3::One() * scale);
    }
};

struct LampPlace {
    Vector3 position;
    Colour colour;
    float intensity, range;
};

/// A box that nobody walks through; one can stand on those that are `ground`.
struct Solid {
    Vector3 middle, size, euler;
    bool ground = false;
};

struct StandPlace {
    Vector3 position;
    float turn;
};

/// Where people walk: places, and pairs of them with a free way between.
struct Walks {
    std::vector<Vector3> places;
    std::vector<std::pair<int, int>> joined;

    /// The number of the new place.
    int Add(Vector3 place) {
        places.push_back(place);
        return static_cast<int>(places.size()) - 1;
    }
    void Join(int from, int to) { joined.emplace_back(from, to); }
};

/// A town square of about 50 x 50 m in the evening: a fountain in the middle, a town hall on a terrace in the
/// north (z > 0), houses in the east and west, and a lake behind a railing in the south.
struct Square {
    std::map<std::string, Prop> props;
    std::vector<Placement> placements;
    std::vector<LampPlace> lamps;
    std::vector<Solid> solids;
    std::vector<StandPlace> starts;
    /// Where one stands to sit down on a chair or bench, with the back to it.
    std::vector<StandPlace> seats;
    Walks walks;

    Square();

private:
    void AddHouses();
    void AddGround();
    void AddSolids();
    void AddWalks();
    void AddStreet();
    void AddTrees();
    void AddCafes();
    void AddBackdrop();
    void Put(const std::string& prop, Vector3 position, float turn = 0, float scale = 1);
    void PutSeat(const std::string& prop, Vector3 position, float turn);
    void Keep(Prop prop);
};

constexpr float TerraceHeight = 0.75f;
constexpr float FountainZ = 3;

}  // namespace content
