#include "engine/render/CoarseLevels.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>

namespace engine {

namespace {

/// Quadric error metric: stores many planes in a few sums, from which ErrorAt() calculates a point's squared
/// distance to them. Each plane has a weight, such as the area of its triangle.
struct Quadric {
    double xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0, x = 0, y = 0, z = 0, constant = 0;
    double totalWeight = 0;

    /// Adds a plane to those from which ErrorAt() measures the distance.
    void AddPlane(Vector3 normal, Vector3 point, float weight) {
        // The plane is ax + by + cz + d = 0. A point's squared distance to it is (ax + by + cz + d)^2, so add
        // up the coefficients of x * x, x * y and so on.
        const double a = normal.x, b = normal.y, c = normal.z, d = -Dot(normal, point), w = weight;
        xx += w * a * a, xy += w * a * b, xz += w * a * c, yy += w * b * b, yz += w * b * c, zz += w * c * c;
        x += w * a * d, y += w * b * d, z += w * c * d, constant += w * d * d, totalWeight += w;
    }
    void Add(const Quadric& o) {
        xx += o.xx, xy += o.xy, xz += o.xz, yy += o.yy, yz += o.yz, zz += o.zz;
        x += o.x, y += o.y, z += o.z, constant += o.constant, totalWeight += o.totalWeight;
    }
    /// Returns the weighted mean of the squared distances from `p` to the planes.
    float ErrorAt(Vector3 p) const {
        const double px = p.x, py = p.y, pz = p.z;
        // The sum of weight * (ax + by + cz + d)^2 over all planes, with the terms in another order.
        const double sum = xx * px * px + yy * py * py + zz * pz * pz + constant +
                           2 * (xy * px * py + xz * px * pz + yz * py * pz + x * px + y * py + z * pz);
        return totalWeight > 0 ? static_cast<float>(std::abs(sum) / totalWeight) : 0;
    }
};

/// The appearance of a vertex: its normal, colour and texture coordinates, each multiplied by a weight. The
/// more two vertices differ in appearance, the more it costs to move one onto the other. With a
/// SquaredDistance() of 1, moving a vertex by one metre along the surface costs as much as moving the surface
/// itself by one metre.
struct Appearance {
    std::array<float, 9> numbers{};

    static Appearance FromVertex(const FineLevel& fine, uint32_t vertex) {
        // Colours have the highest weight, to preserve eyes, stripes and collars. That of texture coordinates
        // is 1.
        constexpr float NormalWeight = 0.14f, ColourWeight = 2.5f, OpacityWeight = 0.55f;
        const Vector3 normal = fine.normals[vertex] * NormalWeight;
        Appearance appearance{{normal.x, normal.y, normal.z}};

        const bool hasColours = fine.colours.size() == fine.vertices.size();
        if (hasColours) {
            const Colour colour = fine.colours[vertex];
            appearance.numbers[3] = colour.r * ColourWeight;
            appearance.numbers[4] = colour.g * ColourWeight;
            appearance.numbers[5] = colour.b * ColourWeight;
            appearance.numbers[6] = colour.a * OpacityWeight;
        }

        const bool hasCoordinates = fine.coordinates.size() == fine.vertices.size();
        if (hasCoordinates) {
            appearance.numbers[7] = fine.coordinates[vertex].x;
            appearance.numbers[8] = fine.coordinates[vertex].y;
        }
        return appearance;
    }
    /// Returns how much two vertices differ in appearance.
    float SquaredDistance(const Appearance& other) const {
        float sum = 0;
        for (size_t i = 0; i < numbers.size(); ++i)
            sum += (numbers[i] - other.numbers[i]) * (numbers[i] - other.numbers[i]);
        return sum;
    }
};

/// The corners of a triangle, as indices into Simplifier's vertex lists.
using Corners = std::array<uint32_t, 3>;

/// Simplifies a mesh by moving vertices onto neighbouring ones. Begins with the cheapest moves: those that
/// change the mesh's appearance the least.
///
/// Where colours or normals change abruptly, several vertices have the same position. All vertices at one
/// position together are called a "place". Its number is the index of one of them.
class Simplifier {
public:
    explicit Simplifier(const FineLevel& fine) : m_vertices(fine.indices.begin(), fine.indices.end()) {
        // Keep each vertex once, even if several triangles use it.
        std::ranges::sort(m_vertices);
        m_vertices.erase(std::unique(m_vertices.begin(), m_vertices.end()), m_vertices.end());
        for (const uint32_t vertex : m_vertices) {
            m_positions.push_back(fine.vertices[vertex]);
            m_appearances.push_back(Appearance::FromVertex(fine, vertex));
        }
        GroupByPosition();

        AddTriangles(fine.indices);
        DropDegenerate();

        // Quadrics tell what it costs to move a vertex away from its triangles, or from an open border.
        m_quadrics.resize(m_vertices.size());
        for (const Corners& triangle : m_triangles) AddPlane(triangle);
        AddBorderPlanes();

        // Separate pieces of the mesh can also be removed as a whole.
        FindPieces();
        FindPieceCosts();
    }

    size_t TriangleCount() const { return m_triangles.size(); }

    /// Returns the mesh as it's now, as a level of detail.
    CoarseLevel Level() const {
        // `m_error` is the cost of the worst change so far, a squared distance.
        CoarseLevel level{std::sqrt(m_error), {}};
        level.indices.reserve(m_triangles.size() * 3);
        for (const Corners& triangle : m_triangles) {
            // Levels use the vertices of the original mesh, so return their indices in that.
            for (const uint32_t corner : triangle) level.indices.push_back(m_vertices[corner]);
        }
        return level;
    }

    /// Runs one round of moves, which stops as soon as only `goal` triangles are left. Returns false if the
    /// mesh can't be simplified any further.
    bool ReduceTriangles(size_t goal) {
        // Try the cheapest sixth of all moves. If none of them is allowed, try the cheaper half, then all.
        for (const size_t divisor : {6, 2, 1}) {
            if (MakeCheapMoves(goal, divisor)) return true;
        }
        return false;
    }

private:
    static constexpr uint32_t None = UINT32_MAX;

    /// Moves vertices onto their neighbours until `goal` triangles are left. Tries only the cheapest moves,
    /// about 1/`divisor` of all. Returns false if it couldn't simplify anything.
    ///
    /// All vertices at one position (a "place") move together, and at most once in a round.
    bool MakeCheapMoves(size_t goal, size_t divisor) {
        GroupTrianglesByPlace();
        const std::vector<Move> moves = CheapMoves(divisor);
        if (moves.empty()) return false;
        const float highestCost = moves.back().cost;

        // For each place, true if its vertices must stay there for the rest of this round.
        std::vector<bool> mustStay(m_vertices.size());
        // For each vertex, the one that replaces it at the end of this round: at first, the vertex itself.
        std::vector<uint32_t> replacements(m_vertices.size());
        std::iota(replacements.begin(), replacements.end(), 0u);

        size_t moveCount = 0;
        for (const Move& move : moves) {
            // A move usually removes two triangles: those on both sides of the edge between the two places.
            const bool hasReachedGoal = m_triangles.size() - moveCount * 2 <= goal;
            if (hasReachedGoal) break;

            const uint32_t from = m_places[move.from], to = m_places[move.to];
            if (mustStay[from] || mustStay[to]) continue;
            const float cost = std::max(move.cost, SeamCost(from, to));
            if (cost > highestCost || BreaksSurface(from, to)) continue;

            // Move all vertices at `from`. Their neighbours have to stay for the rest of this round, since
            // BreaksSurface() has checked the move against their positions.
            for (const uint32_t triangle : TrianglesAt(from)) {
                for (const uint32_t corner : m_triangles[triangle]) {
                    mustStay[m_places[corner]] = true;
                    if (m_places[corner] == from) replacements[corner] = Counterpart(corner, to);
                }
            }
            // Later moves from `to` then also count the distance to the surface that was around `from`.
            m_quadrics[to].Add(m_quadrics[from]);
            m_error = std::max(m_error, cost);
            ++moveCount;
        }

        for (Corners& triangle : m_triangles) {
            for (uint32_t& corner : triangle) corner = replacements[corner];
        }
        DropDegenerate();

        // Also remove separate pieces of the mesh that cost no more than the worst move so far. If no vertex
        // could be moved, the limit is the cost of the most expensive move that was tried.
        const float highestPieceCost = moveCount > 0 ? m_error : highestCost;
        const bool hasDroppedPieces = DropPieces(highestPieceCost, goal);
        return moveCount > 0 || hasDroppedPieces;
    }

    /// Moves the vertex `from` onto its neighbour `to`.
    struct Move {
        float cost;
        uint32_t from, to;
    };

    /// Finds the place of each vertex: a number that all vertices at the same position share.
    void GroupByPosition() {
        // Compare the bits: damaged files may contain NaN, which has no order. Adding zero turns -0 into 0,
        // whose bits differ although the position is the same.
        const auto bits = [&](uint32_t vertex) {
            return std::bit_cast<std::array<uint32_t, 3>>(m_positions[vertex] + Vector3());
        };
        std::vector<uint32_t> sorted(m_vertices.size());
        std::iota(sorted.begin(), sorted.end(), 0u);
        std::ranges::sort(sorted, {}, bits);

        // Vertices with the same position are next to each other in `sorted`. The first of them gives their
        // place its number.
        m_places.resize(m_vertices.size());
        for (size_t i = 0; i < sorted.size(); ++i) {
            const bool sharesPlace = i > 0 && bits(sorted[i - 1]) == bits(sorted[i]);
            m_places[sorted[i]] = sharesPlace ? m_places[sorted[i - 1]] : sorted[i];
        }
    }
    /// Adds the triangles. Converts their indices, which count all vertices of the original mesh, to indices
    /// into `m_vertices`.
    void AddTriangles(std::span<const uint32_t> indices) {
        const auto convert = [&](uint32_t vertex) {
            return static_cast<uint32_t>(std::ranges::lower_bound(m_vertices, vertex) - m_vertices.begin());
        };
        for (size_t i = 0; i + 2 < indices.size(); i += 3)
            m_triangles.push_back({convert(indices[i]), convert(indices[i + 1]), convert(indices[i + 2])});
    }
    /// Removes triangles that have two corners at the same position, and so no area.
    void DropDegenerate() {
        std::erase_if(m_triangles, [&](const Corners& t) {
            const uint32_t a = m_places[t[0]], b = m_places[t[1]], c = m_places[t[2]];
            return a == b || b == c || c == a;
        });
    }
    /// Returns the triangle's normal, whose length is twice the triangle's area.
    Vector3 AreaNormal(const Corners& t) const {
        return Cross(m_positions[t[1]] - m_positions[t[0]], m_positions[t[2]] - m_positions[t[0]]);
    }
    /// Adds the triangle's plane to the quadrics of its corners, weighted by the triangle's size. Moving a
    /// vertex away from its planes is expensive.
    void AddPlane(const Corners& triangle) {
        const Vector3 areaNormal = AreaNormal(triangle);
        const float doubleArea = areaNormal.Length();
        const bool hasArea = doubleArea > 0;  // false for NaN, too
        if (!hasArea) return;

        const Vector3 normal = areaNormal / doubleArea;
        for (const uint32_t corner : triangle)
            m_quadrics[m_places[corner]].AddPlane(normal, m_positions[triangle[0]], doubleArea);
    }

    /// Adds a plane along each edge of an open border, perpendicular to the edge's triangle. Moving a vertex
    /// away from the border then becomes expensive.
    void AddBorderPlanes() {
        constexpr float BorderWeight = 4;
        struct Edge {
            uint32_t from, to, triangle;
            std::pair<uint32_t, uint32_t> Ends() const { return std::minmax(from, to); }
        };
        std::vector<Edge> edges;
        for (uint32_t i = 0; i < m_triangles.size(); ++i) {
            const Corners& t = m_triangles[i];
            for (size_t k = 0; k < 3; ++k) edges.push_back({m_places[t[k]], m_places[t[(k + 1) % 3]], i});
        }

        // Sort the edges, so that those with the same ends are neighbours. An edge without such a neighbour
        // belongs to a single triangle, and so lies on a border.
        std::ranges::sort(edges, {}, &Edge::Ends);
        for (size_t i = 0; i < edges.size(); ++i) {
            const Edge& edge = edges[i];
            const bool equalsPrevious = i > 0 && edges[i - 1].Ends() == edge.Ends();
            const bool equalsNext = i + 1 < edges.size() && edges[i + 1].Ends() == edge.Ends();
            if (equalsPrevious || equalsNext) continue;

            const Vector3 along = m_positions[edge.to] - m_positions[edge.from];
            const Vector3 outwards = Cross(along, AreaNormal(m_triangles[edge.triangle])).Normalised();
            const float weight = along.SquaredLength() * BorderWeight;
            for (const uint32_t place : {edge.from, edge.to})
                m_quadrics[place].AddPlane(outwards, m_positions[edge.from], weight);
        }
    }

    /// Lists the triangles around each place, for TrianglesAt(). A place is a position that several vertices
    /// can share.
    void GroupTrianglesByPlace() {
        // First count the triangles of each place, and store the number in the next place's entry. Adding up
        // all numbers before a place then gives the index at which its own triangles begin.
        m_trianglesBegin.assign(m_vertices.size() + 1, 0);
        for (const Corners& triangle : m_triangles) {
            for (const uint32_t corner : triangle) ++m_trianglesBegin[m_places[corner] + 1];
        }
        std::partial_sum(m_trianglesBegin.begin(), m_trianglesBegin.end(), m_trianglesBegin.begin());

        // For each place, the index in `m_trianglesAround` that its next triangle gets.
        std::vector<uint32_t> next(m_trianglesBegin.begin(), m_trianglesBegin.end() - 1);
        m_trianglesAround.resize(m_triangles.size() * 3);
        for (uint32_t i = 0; i < m_triangles.size(); ++i) {
            for (const uint32_t corner : m_triangles[i]) {
                uint32_t& index = next[m_places[corner]];
                m_trianglesAround[index] = i;
                ++index;
            }
        }
    }
    std::span<const uint32_t> TrianglesAt(uint32_t place) const {
        return std::span(m_trianglesAround)
            .subspan(m_trianglesBegin[place], m_trianglesBegin[place + 1] - m_trianglesBegin[place]);
    }

    /// Returns the cheapest moves of a vertex to a neighbour, about 1/`divisor` of all, sorted by cost. The
    /// more expensive ones are left for the next round, because their costs may have changed by then.
    std::vector<Move> CheapMoves(size_t divisor) const {
        std::vector<Move> moves;
        // An edge allows two moves, one in each direction. Each of the two triangles beside it adds one.
        for (const Corners& t : m_triangles) {
            for (size_t i = 0; i < 3; ++i) {
                const uint32_t from = t[i], to = t[(i + 1) % 3];
                moves.push_back({CostOf(from, to), from, to});
            }
        }
        if (moves.empty()) return moves;

        // Find the last of the cheapest moves, and also return those that cost up to 1.5 times as much.
        const auto last = moves.begin() + static_cast<ptrdiff_t>((moves.size() - 1) / divisor);
        std::ranges::nth_element(moves, last, {}, &Move::cost);
        const float highestCost = last->cost * 1.5f;
        std::erase_if(moves, [&](const Move& move) { return move.cost > highestCost; });
        std::ranges::sort(moves, {}, &Move::cost);
        return moves;
    }
    /// Returns the cost of moving a vertex onto another one: how far the surface moves, and how much the two
    /// vertices differ in appearance.
    float CostOf(uint32_t from, uint32_t to) const {
        constexpr float HighestCost = 1e30f;
        const float squaredDistance = (m_positions[to] - m_positions[from]).SquaredLength();
        const float cost = m_quadrics[m_places[from]].ErrorAt(m_positions[to]) +
                           squaredDistance * m_appearances[from].SquaredDistance(m_appearances[to]);
        // This also replaces NaN, which damaged files may contain and which can't be sorted.
        return cost < HighestCost ? cost : HighestCost;
    }

    /// Returns true if moving the vertices at the place `from` to the neighbouring place `to` would turn a
    /// triangle over, or pull an open border inwards. Several vertices can share a place (a position).
    bool BreaksSurface(uint32_t from, uint32_t to) const {
        // Number of triangles with corners at both places. They vanish when the two places become one.
        size_t vanishingCount = 0;
        // XOR of the places around `from`. It's 0 if triangles surround `from` completely, since each of
        // these places then occurs twice.
        uint32_t neighbourXor = 0;
        for (const uint32_t triangleIndex : TrianglesAt(from)) {
            const Corners& triangle = m_triangles[triangleIndex];
            Corners moved = triangle;
            bool vanishes = false;
            for (uint32_t& corner : moved) {
                const uint32_t place = m_places[corner];
                if (place == to) vanishes = true;
                if (place == from)
                    corner = to;
                else
                    neighbourXor ^= place;
            }
            if (vanishes) {
                ++vanishingCount;
                continue;
            }

            // Refuse to turn the triangle over, or almost. The cosine is 1 if it doesn't turn at all.
            constexpr float LowestCosine = 0.2f;
            const Vector3 before = AreaNormal(triangle), after = AreaNormal(moved);
            if (Dot(before, after) < LowestCosine * before.Length() * after.Length()) return true;
        }

        // An edge inside the surface has two triangles, and one along an open border has one. With any other
        // number, the move would change the surface's outline, for example pull a border inwards.
        const bool isSurrounded = neighbourXor == 0;
        const size_t expectedCount = isSurrounded ? 2 : 1;
        return vanishingCount != expectedCount;
    }

    /// Returns the cost that a seam adds to moving the vertices at the place `from` to the place `to`. At a
    /// seam, colours, normals or texture coordinates change abruptly, so several vertices share a place.
    ///
    /// Moving them along the seam is cheap. Any other move stretches one side of the seam over the other, and
    /// costs more the more the two sides differ.
    float SeamCost(uint32_t from, uint32_t to) const {
        // The vertices at `from` of the triangles on both sides of the edge between the places.
        uint32_t edgeVertices[2] = {None, None};
        for (const uint32_t triangle : TrianglesAt(from)) {
            const bool hasEdge = CornerAt(triangle, to) != None;
            if (!hasEdge) continue;
            uint32_t& edgeVertex = edgeVertices[0] == None ? edgeVertices[0] : edgeVertices[1];
            edgeVertex = CornerAt(triangle, from);
        }

        // Find out how much the appearance changes at most when the vertices at `from` move.
        float highestDifference = 0;
        for (const uint32_t triangle : TrianglesAt(from)) {
            const uint32_t vertex = CornerAt(triangle, from);
            const Appearance& appearance = m_appearances[vertex];
            float difference = appearance.SquaredDistance(m_appearances[Counterpart(vertex, to)]);

            // A vertex that isn't at the edge is separated from it by a seam. The move would stretch this
            // vertex's triangles over those at the edge, so also compare it with the more similar of them.
            const bool isAtEdge = vertex == edgeVertices[0] || vertex == edgeVertices[1];
            if (!isAtEdge) {
                float leastDifference = std::numeric_limits<float>::max();
                for (const uint32_t edgeVertex : edgeVertices) {
                    if (edgeVertex == None) continue;
                    leastDifference =
                        std::min(leastDifference, appearance.SquaredDistance(m_appearances[edgeVertex]));
                }
                difference = std::max(difference, leastDifference);
            }
            highestDifference = std::max(highestDifference, difference);
        }
        return highestDifference * (m_positions[to] - m_positions[from]).SquaredLength();
    }
    /// Returns the triangle's corner at `place` (a position that several vertices can share), or None.
    uint32_t CornerAt(uint32_t triangle, uint32_t place) const {
        for (const uint32_t corner : m_triangles[triangle]) {
            if (m_places[corner] == place) return corner;
        }
        return None;
    }
    /// Returns the vertex that replaces `vertex` when it's moved to the place `to`. Several vertices with
    /// different colours or normals can share that position. The right one shares a triangle with `vertex`,
    /// so both are on the same side of a seam. If there is none, it's the one that looks most similar.
    uint32_t Counterpart(uint32_t vertex, uint32_t to) const {
        for (const uint32_t triangle : TrianglesAt(m_places[vertex])) {
            const Corners& corners = m_triangles[triangle];
            const bool hasVertex = std::ranges::find(corners, vertex) != corners.end();
            if (!hasVertex) continue;
            const uint32_t corner = CornerAt(triangle, to);
            if (corner != None) return corner;
        }

        // A place has the number of one of its vertices. Begin with that one.
        uint32_t mostSimilar = to;
        float leastDifference = std::numeric_limits<float>::max();
        for (const uint32_t triangle : TrianglesAt(to)) {
            const uint32_t corner = CornerAt(triangle, to);
            const float difference = m_appearances[vertex].SquaredDistance(m_appearances[corner]);
            if (difference < leastDifference) {
                leastDifference = difference;
                mostSimilar = corner;
            }
        }
        return mostSimilar;
    }

    /// Finds the pieces, which are the connected parts of the mesh. Many models are made of boxes, which
    /// can't be simplified but can be left out.
    void FindPieces() {
        // Use union-find: each place (position) begins as a piece of its own. Triangles then join the pieces
        // of their corners.
        m_pieces.resize(m_vertices.size());
        std::iota(m_pieces.begin(), m_pieces.end(), 0u);
        for (const Corners& t : m_triangles) {
            const uint32_t piece = FindRoot(m_places[t[0]]);
            m_pieces[FindRoot(m_places[t[1]])] = piece;
            m_pieces[FindRoot(m_places[t[2]])] = piece;
        }
        for (uint32_t place = 0; place < m_vertices.size(); ++place) m_pieces[place] = FindRoot(place);
    }
    /// Returns the place that represents the piece to which `place` belongs. While FindPieces() runs, that
    /// takes several steps: `m_pieces` leads from each place to another one of the same piece.
    uint32_t FindRoot(uint32_t place) {
        while (m_pieces[place] != place) {
            // Leave out a step, which makes later calls faster.
            m_pieces[place] = m_pieces[m_pieces[place]];
            place = m_pieces[place];
        }
        return place;
    }
    /// Calculates from each piece's size what it costs to remove the piece. The costs are stored at the index
    /// of the place that represents the piece; those of other places aren't used.
    void FindPieceCosts() {
        struct Box {
            Vector3 low{1e30f, 1e30f, 1e30f}, high{-1e30f, -1e30f, -1e30f};
        };
        std::vector<Box> boxes(m_vertices.size());
        for (const Corners& t : m_triangles) {
            for (const uint32_t corner : t) {
                Box& box = boxes[m_pieces[m_places[corner]]];
                const Vector3 p = m_positions[corner];
                box.low = {std::min(box.low.x, p.x), std::min(box.low.y, p.y), std::min(box.low.z, p.z)};
                box.high = {std::max(box.high.x, p.x), std::max(box.high.y, p.y), std::max(box.high.z, p.z)};
            }
        }

        m_pieceCosts.resize(m_vertices.size());
        for (uint32_t place = 0; place < m_vertices.size(); ++place) {
            const Box& box = boxes[place];
            std::array<float, 3> sides{box.high.x - box.low.x, box.high.y - box.low.y,
                                       box.high.z - box.low.z};
            std::ranges::sort(sides);
            // The second-longest side decides how visible a piece is: even a long bar disappears at a
            // distance if it's thin. All costs are squared distances; this distance is twice that side.
            m_pieceCosts[place] = 4 * sides[1] * sides[1];
        }
    }
    /// Removes whole pieces (connected parts of the mesh), the cheapest first, until `goal` triangles are
    /// left. Keeps pieces that cost more than `costLimit`. Returns false if no piece was removed.
    bool DropPieces(float costLimit, size_t goal) {
        if (m_triangles.size() <= goal) return false;
        const auto pieceCost = [&](const Corners& triangle) {
            return m_pieceCosts[m_pieces[m_places[triangle[0]]]];
        };

        // List the cost once for each triangle, because the goal is a number of triangles.
        std::vector<float> costs;
        for (const Corners& triangle : m_triangles) {
            if (pieceCost(triangle) <= costLimit) costs.push_back(pieceCost(triangle));
        }
        if (costs.empty()) return false;

        // Find the cost up to which pieces have to go until enough triangles are removed.
        const size_t excess = m_triangles.size() - goal;
        const auto last = costs.begin() + static_cast<ptrdiff_t>(std::min(costs.size(), excess) - 1);
        std::ranges::nth_element(costs, last);
        const float highestCost = *last;

        m_error = std::max(m_error, highestCost);
        std::erase_if(m_triangles,
                      [&](const Corners& triangle) { return pieceCost(triangle) <= highestCost; });
        return true;
    }

    /// The mesh's vertices that are in use, in ascending order. All other vertex numbers in this class are
    /// indices into this list.
    std::vector<uint32_t> m_vertices;
    std::vector<Vector3> m_positions;
    std::vector<Appearance> m_appearances;
    /// For each vertex, its place: the vertex that represents all vertices at the same position.
    std::vector<uint32_t> m_places;
    std::vector<Corners> m_triangles;
    std::vector<Quadric> m_quadrics;
    /// A piece is a connected part of the mesh, and is represented by one of its places. `m_pieces`: for each
    /// place, the one that represents its piece. `m_pieceCosts`: the cost of removing a piece, at the index
    /// of the place that represents it.
    std::vector<uint32_t> m_pieces;
    std::vector<float> m_pieceCosts;
    /// `m_trianglesAround`: the triangles around each place, one place after the other. `m_trianglesBegin`:
    /// for each place, where its triangles begin in `m_trianglesAround`.
    std::vector<uint32_t> m_trianglesBegin, m_trianglesAround;
    /// The cost of the most expensive change so far.
    float m_error = 0;
};

}  // namespace

std::vector<CoarseLevel> MakeCoarseLevels(const FineLevel& fine) {
    // The lowest number of triangles that a level aims at. A mesh needs twice as many to get any levels.
    constexpr size_t FewestTriangles = 48;
    std::vector<CoarseLevel> levels;
    const size_t triangleCount = fine.indices.size() / 3;
    if (triangleCount < FewestTriangles * 2) return levels;
    const bool lacksPositionsOrNormals =
        std::ranges::max(fine.indices) >= std::min(fine.vertices.size(), fine.normals.size());
    if (lacksPositionsOrNormals) return levels;

    Simplifier simplifier(fine);
    const auto nextGoal = [&] { return simplifier.TriangleCount() * 2 / 3; };
    for (size_t goal = nextGoal(); goal >= FewestTriangles; goal = nextGoal()) {
        bool canReduce = true;
        while (canReduce && simplifier.TriangleCount() > goal) canReduce = simplifier.ReduceTriangles(goal);

        // Stop if the mesh can't be simplified enough for another level, or if nothing is left of it.
        const size_t count = simplifier.TriangleCount();
        if (count > goal * 5 / 4 || count == 0) break;
        levels.push_back(simplifier.Level());
    }
    return levels;
}

}  // namespace engine
