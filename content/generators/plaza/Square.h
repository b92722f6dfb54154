#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// A prop at its place; the turn is about the upright axis, in degrees.
struct Placement {
    std::string prop;
    Vector3 position;
    float turn = 0;
    float scale = 1;
    /// People are stopped up to this height above it, so that nobody jumps over.
    float guard = 0;

    Matrix Place() const {
        return Matrix::Place(position, Quaternion::Euler({0, turn, 0}), Vector3::One() * scale);
    }
};

/// Where people walk: places, and pairs of them with a free way between.
struct Walks {
    struct Way {
        int from, to;
        /// Metres that one can step aside.
        float left, right;
    };
    static constexpr float Room = 0.8f;

    std::vector<Vector3> places;
    std::vector<Way> joined;

    /// The number of the new place.
    int Add(Vector3 place) {
        places.push_back(place);
        return static_cast<int>(places.size()) - 1;
    }
    void Join(int from, int to, float left = Room, float right = Room) {
        joined.push_back({from, to, left, right});
    }
};

/// A small thing that comes when somebody is near. The nearer ones are allowed first.
struct StreamedPiece {
    Placement placement;
    int level;
    float distance;
};

/// A town square of 50 x 49 m in the evening: a fountain in the middle, a town hall on a terrace in the north
/// (z > 0), shops in the east and west, and a lake behind a railing in the south.
struct Square {
    std::map<std::string, Prop> props;
    std::vector<Placement> placements;
    std::vector<StreamedPiece> pieces;
    /// The paving, and what it consists of for feet.
    std::vector<std::string> ground;
    std::vector<Solid> floors;
    std::vector<StandPlace> starts;
    /// Where one stands to sit down, with the back to the bench or chair.
    std::vector<StandPlace> benches, chairs, cinemaChairs;
    Walks walks;

    Square();

private:
    void AddHouses();
    void AddGround();
    void AddWalks();
    void AddStreet();
    void AddTrees();
    void AddCafes();
    void AddLakeside();
    void AddCinema();
    void AddPieces();
    void Put(const std::string& prop, Vector3 position, float turn = 0, float scale = 1);
    /// Where one sits down on a seat that stands there.
    static StandPlace Seat(Vector3 position, float turn);
    void Keep(Prop prop);
};

/// The fronts of the houses stand at these distances from the middle of the square.
constexpr float SideFront = 25, SouthFront = -27, TerraceFront = 22, NorthFront = 33;
constexpr float TerraceHeight = 0.75f;
/// Half the width of the steps, and of the view onto the lake between the houses in the south.
constexpr float StairsHalf = 8.2f, LakeHalf = 14;
/// The big screen stands beside the steps and looks south.
constexpr Vector3 ShowPlace{11.9f, 0, 19.4f};
/// Left and right of the fountain, turned to those who come from the lake.
constexpr StandPlace SignPlace{{-3.4f, 0, -0.3f}, -25}, NewsPlace{{3.4f, 0, -0.3f}, 25};
/// In view of those who arrive, on their left and on their right.
constexpr StandPlace PosterPlace{{-8.3f, 0, -12.6f}, -52}, PostersPlace{{8.3f, 0, -12.6f}, 52};
/// Where the cinema's screen stands, which looks north.
constexpr Vector3 CinemaPlace{7.4f, 0, -25.2f};
/// North and south of the middle: a fountain, and a compass in the paving.
constexpr float FountainZ = 3, CompassZ = -14;

}  // namespace content
