#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// A prop at a position on the town square. `turn` is the angle about the vertical axis, in degrees.
struct Placement {
    std::string prop;
    Vector3 position;
    float turn = 0;
    float scale = 1;
    /// Height in metres up to which an invisible wall above the prop keeps people from jumping over it. 0 if
    /// there is no such wall.
    float guardHeight = 0;

    Matrix ToMatrix() const {
        return Matrix::Compose(position, Quaternion::Euler({0, turn, 0}), Vector3::One() * scale);
    }
};

/// The network of paths on which people walk: places, and the ways between them.
struct PathNetwork {
    struct Path {
        int from, to;
        /// Free space on each side of the way, in metres, for people who step aside.
        float left, right;
    };
    /// The usual free space on each side of a way, in metres.
    static constexpr float Room = 0.8f;

    std::vector<Vector3> places;
    std::vector<Path> paths;

    /// Adds a place and returns its index.
    int Add(Vector3 position) {
        places.push_back(position);
        return static_cast<int>(places.size()) - 1;
    }
    void AddPath(int from, int to, float left = Room, float right = Room) {
        paths.push_back({from, to, left, right});
    }
};

/// A small prop that the client loads only while the user is at most `distance` metres away. Props with a
/// lower `level` are loaded first.
struct StreamedProp {
    Placement placement;
    int level;
    float distance;
};

/// A town square of 50 x 49 m in the evening: a fountain in the middle, a town hall on a terrace in the north
/// (z > 0), shops in the east and west, and a lake behind a railing in the south.
struct Square {
    std::map<std::string, Prop> props;
    std::vector<Placement> placements;
    std::vector<StreamedProp> streamedProps;
    /// `ground`: names of the props that form the paving. `floors`: colliders of the paving.
    std::vector<std::string> ground;
    std::vector<PropCollider> floors;
    /// Places where players arrive.
    std::vector<PlaceAndTurn> starts;
    /// Places of the people who sit on benches, café chairs and cinema chairs. The positions are those of
    /// their feet.
    std::vector<PlaceAndTurn> benches, chairs, cinemaChairs;
    PathNetwork pathNetwork;

    Square();

private:
    void AddHouses();
    void AddGround();
    void AddStarts();
    void AddPaths();
    void AddBoards();
    void AddStreet();
    void AddTrees();
    void AddFairyLights();
    void AddCafes();
    /// Adds a café table with three chairs. `parasol` is the name of its parasol, or null if it has none.
    void AddTable(Vector3 position, float turn, const char* parasol);
    void AddLakeside();
    void AddCinema();
    void AddStreamedProps();
    void PlaceProp(const std::string& prop, Vector3 position, float turn = 0, float scale = 1);
    /// Returns the position and the direction of a person on the seat at `position`. The returned position is
    /// that of the person's feet.
    static PlaceAndTurn PersonOnSeat(Vector3 position, float turn);
    void AddProp(Prop prop);
};

/// Positions of the house fronts and of the terrace, in metres from the middle of the town square.
/// `SideFront`: x in the east, -x in the west. `SouthFront`, `NorthFront`: z in the south and in the north.
/// `TerraceFront`: z of the terrace's southern edge.
constexpr float SideFront = 25, SouthFront = -27, TerraceFront = 22, NorthFront = 33;
constexpr float TerraceHeight = 0.75f;
/// Half the width of the steps to the terrace, and half the width of the gap between the southern houses,
/// through which people see the lake.
constexpr float StairsHalfWidth = 8.2f, LakeGapHalfWidth = 14;
/// Position of the big screen. It is beside the steps and faces south.
constexpr Vector3 BigScreenPlace{11.9f, 0, 19.4f};
/// Places of the sign that opens the coin shop, on the left of the fountain, and of the news board, on its
/// right. Both are turned towards people who come from the lake.
constexpr PlaceAndTurn SignPlace{{-3.4f, 0, -0.3f}, -25}, NewsPlace{{3.4f, 0, -0.3f}, 25};
/// Places of the theatre's poster, on the left of players who arrive, and of the board with several posters,
/// on their right.
constexpr PlaceAndTurn TheatrePosterPlace{{-8.3f, 0, -12.6f}, -52}, PosterBoardPlace{{8.3f, 0, -12.6f}, 52};
/// Position of the cinema's screen, which faces north.
constexpr Vector3 CinemaPlace{7.4f, 0, -25.2f};
/// z of the fountain, which is north of the middle, and of the compass in the paving, which is south of it.
constexpr float FountainZ = 3, CompassZ = -14;

}  // namespace content
