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
    double xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0, x = 0, y = 0, z = 0, rest = 0, weight = 0;

    void AddPlane(Vector3 normal, Vector3 point, float size) {
        const double a = normal.x, b = normal.y, c = normal.z, d = -Dot(normal, point), w = size;
        xx += w * a * a, xy += w * a * b, xz += w * a * c, yy += w * b * b, yz += w * b * c, zz += w * c * c;
        x += w * a * d, y += w * b * d, z += w * c * d, rest += w * d * d, weight += w;
    }
    void Add(const Quadric& o) {
        xx += o.xx, xy += o.xy, xz += o.xz, yy += o.yy, yz += o.yz, zz += o.zz;
        x += o.x, y += o.y, z += o.z, rest += o.rest, weight += o.weight;
    }
    /// Returns the weighted mean of the squared distances from `p` to the planes.
    float ErrorAt(Vector3 p) const {
        const double px = p.x, py = p.y, pz = p.z;
        const double sum = xx * px * px + yy * py * py + zz * pz * pz + rest +
                           2 * (xy * px * py + xz * px * pz + yz * py * pz + x * px + y * py + z * pz);
        return weight > 0 ? static_cast<float>(std::abs(sum) / weight) : 0;
    }
};

/// The appearance of a vertex: its normal, colour and texture coordinates, each multiplied by a weight. The
/// more two vertices differ in appearance, the more it costs to move one onto the other. With a
/// SquaredDistance() of 1, moving a vertex by one metre along the surface costs as much as moving the surface
/// itself by one metre. Colours have the highest weight, to preserve eyes, stripes and collars.
struct Look {
    std::array<float, 9> parts{};

    static Look FromVertex(const FineLevel& fine, uint32_t vertex) {
        const Vector3 normal = fine.normals[vertex] * 0.14f;
        Look look{{normal.x, normal.y, normal.z}};
        if (fine.colours.size() == fine.vertices.size()) {
            const Colour colour = fine.colours[vertex];
            std::copy_n(
                std::array{colour.r * 2.5f, colour.g * 2.5f, colour.b * 2.5f, colour.a * 0.55f}.begin(), 4,
                &look.parts[3]);
        }
        if (fine.coordinates.size() == fine.vertices.size()) {
            look.parts[7] = fine.coordinates[vertex].x;
            look.parts[8] = fine.coordinates[vertex].y;
        }
        return look;
    }
    float SquaredDistance(const Look& other) const {
        float sum = 0;
        for (size_t i = 0; i < parts.size(); ++i)
            sum += (parts[i] - other.parts[i]) * (parts[i] - other.parts[i]);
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
        const std::span<const uint32_t> indices = fine.indices;
        std::ranges::sort(m_vertices);
        m_vertices.erase(std::unique(m_vertices.begin(), m_vertices.end()), m_vertices.end());
        for (const uint32_t vertex : m_vertices) {
            m_positions.push_back(fine.vertices[vertex]);
            m_looks.push_back(Look::FromVertex(fine, vertex));
        }
        GroupByPosition();
        const auto number = [&](uint32_t vertex) {
            return static_cast<uint32_t>(std::ranges::lower_bound(m_vertices, vertex) - m_vertices.begin());
        };
        for (size_t i = 0; i + 2 < indices.size(); i += 3)
            m_triangles.push_back({number(indices[i]), number(indices[i + 1]), number(indices[i + 2])});
        DropDegenerate();
        m_quadrics.resize(m_vertices.size());
        for (const Corners& triangle : m_triangles) AddPlane(triangle);
        AddBorderPlanes();
        FindPieces();
    }

    size_t TriangleCount() const { return m_triangles.size(); }

    CoarseLevel Level() const {
        // The level's error is that of the worst move so far. `m_error` is squared.
        CoarseLevel level{std::sqrt(m_error), {}};
        level.indices.reserve(m_triangles.size() * 3);
        for (const Corners& triangle : m_triangles) {
            for (const uint32_t corner : triangle) level.indices.push_back(m_vertices[corner]);
        }
        return level;
    }

    /// Runs one round of moves, which stops as soon as only `goal` triangles are left. Returns false if the
    /// mesh can't be simplified any further.
    bool ReduceTriangles(size_t goal) {
        // If none of the cheapest moves is allowed, try more expensive ones.
        for (const size_t share : {6, 2, 1}) {
            if (ReduceTriangles(goal, share)) return true;
        }
        return false;
    }

private:
    static constexpr uint32_t None = UINT32_MAX;

    /// Tries only the cheapest moves, about 1/`share` of all. No vertex takes part in more than one move.
    bool ReduceTriangles(size_t goal, size_t share) {
        FindNeighbours();
        std::vector<bool> settled(m_vertices.size());
        std::vector<uint32_t> becomes(m_vertices.size());
        std::iota(becomes.begin(), becomes.end(), 0u);
        const std::vector<Move> moves = CheapMoves(share);
        if (moves.empty()) return false;
        size_t moved = 0;
        for (const Move& move : moves) {
            if (m_triangles.size() - moved * 2 <= goal) break;
            const uint32_t from = m_places[move.from], to = m_places[move.to];
            if (settled[from] || settled[to]) continue;
            const float cost = std::max(move.cost, SeamCost(from, to));
            if (cost > moves.back().cost || BreaksSurface(from, to)) continue;
            // Don't move the neighbours in this round, since BreaksSurface() has checked the move against
            // their positions.
            for (const uint32_t triangle : TrianglesAt(from)) {
                for (const uint32_t corner : m_triangles[triangle]) {
                    settled[m_places[corner]] = true;
                    if (m_places[corner] == from) becomes[corner] = Counterpart(corner, to);
                }
            }
            m_quadrics[to].Add(m_quadrics[from]);
            m_error = std::max(m_error, cost);
            ++moved;
        }
        for (Corners& triangle : m_triangles) {
            for (uint32_t& corner : triangle) corner = becomes[corner];
        }
        DropDegenerate();
        // Also remove separate pieces of the mesh that cost no more than the worst move so far. If no vertex
        // could be moved, the limit is the cost of the most expensive move that was tried.
        return DropPieces(moved > 0 ? m_error : moves.back().cost, goal) || moved > 0;
    }

    struct Move {
        float cost;
        uint32_t from, to;
    };

    void GroupByPosition() {
        // Compare the bits: damaged files may contain NaN, which has no order.
        const auto bits = [&](uint32_t vertex) {
            return std::bit_cast<std::array<uint32_t, 3>>(m_positions[vertex] + Vector3());
        };
        std::vector<uint32_t> sorted(m_vertices.size());
        std::iota(sorted.begin(), sorted.end(), 0u);
        std::ranges::sort(sorted, {}, bits);
        m_places.resize(m_vertices.size());
        for (size_t i = 0; i < sorted.size(); ++i) {
            const bool same = i > 0 && bits(sorted[i - 1]) == bits(sorted[i]);
            m_places[sorted[i]] = same ? m_places[sorted[i - 1]] : sorted[i];
        }
    }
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
    void AddPlane(const Corners& triangle) {
        const Vector3 across = AreaNormal(triangle);
        const float size = across.Length();
        if (!(size > 0)) return;
        for (const uint32_t corner : triangle)
            m_quadrics[m_places[corner]].AddPlane(across / size, m_positions[triangle[0]], size);
    }

    /// Keeps open borders in place, by adding a plane along each border edge, perpendicular to its triangle.
    void AddBorderPlanes() {
        struct Edge {
            uint32_t from, to, triangle;
            std::pair<uint32_t, uint32_t> Ends() const { return std::minmax(from, to); }
        };
        std::vector<Edge> edges;
        for (uint32_t i = 0; i < m_triangles.size(); ++i) {
            const Corners& t = m_triangles[i];
            for (size_t k = 0; k < 3; ++k) edges.push_back({m_places[t[k]], m_places[t[(k + 1) % 3]], i});
        }
        std::ranges::sort(edges, {}, &Edge::Ends);
        for (size_t i = 0, next; i < edges.size(); i = next) {
            for (next = i + 1; next < edges.size() && edges[next].Ends() == edges[i].Ends();) ++next;
            if (next - i > 1) continue;
            const Edge& edge = edges[i];
            const Vector3 along = m_positions[edge.to] - m_positions[edge.from];
            const Vector3 out = Cross(along, AreaNormal(m_triangles[edge.triangle])).Normalised();
            for (const uint32_t place : {edge.from, edge.to})
                m_quadrics[place].AddPlane(out, m_positions[edge.from], along.SquaredLength() * 4);
        }
    }

    void FindNeighbours() {
        m_first.assign(m_vertices.size() + 1, 0);
        for (const Corners& triangle : m_triangles) {
            for (const uint32_t corner : triangle) ++m_first[m_places[corner] + 1];
        }
        std::partial_sum(m_first.begin(), m_first.end(), m_first.begin());
        m_around.resize(m_triangles.size() * 3);
        std::vector<uint32_t> next(m_first.begin(), m_first.end() - 1);
        for (uint32_t i = 0; i < m_triangles.size(); ++i) {
            for (const uint32_t corner : m_triangles[i]) m_around[next[m_places[corner]]++] = i;
        }
    }
    std::span<const uint32_t> TrianglesAt(uint32_t place) const {
        return std::span(m_around).subspan(m_first[place], m_first[place + 1] - m_first[place]);
    }

    /// Returns the cheapest moves, about 1/`share` of all, sorted by cost. The more expensive ones are left
    /// for the next round, because their costs may have changed by then.
    std::vector<Move> CheapMoves(size_t share) const {
        std::vector<Move> moves;
        // Add each edge in one direction only. The triangle on the other side of the edge adds the opposite
        // direction.
        for (const Corners& t : m_triangles) {
            for (size_t i = 0; i < 3; ++i)
                moves.push_back({CostOf(t[i], t[(i + 1) % 3]), t[i], t[(i + 1) % 3]});
        }
        if (moves.empty()) return moves;
        const auto last = moves.begin() + static_cast<ptrdiff_t>((moves.size() - 1) / share);
        std::ranges::nth_element(moves, last, {}, &Move::cost);
        const float enough = last->cost * 1.5f;
        std::erase_if(moves, [&](const Move& move) { return move.cost > enough; });
        std::ranges::sort(moves, {}, &Move::cost);
        return moves;
    }
    float CostOf(uint32_t from, uint32_t to) const {
        constexpr float Most = 1e30f;
        const float way = (m_positions[to] - m_positions[from]).SquaredLength();
        const float cost = m_quadrics[m_places[from]].ErrorAt(m_positions[to]) +
                           way * m_looks[from].SquaredDistance(m_looks[to]);
        return cost < Most ? cost : Most;  // NaN becomes Most, too
    }

    /// Returns true if the move would turn a neighbouring triangle over, or pull an open border inwards.
    bool BreaksSurface(uint32_t from, uint32_t to) const {
        size_t shared = 0;
        // XOR of all neighbours: 0 if triangles surround `from` completely, since each neighbour
        // then occurs twice.
        uint32_t open = 0;
        for (const uint32_t number : TrianglesAt(from)) {
            const Corners& triangle = m_triangles[number];
            Corners moved = triangle;
            bool vanishes = false;
            for (uint32_t& corner : moved) {
                const uint32_t place = m_places[corner];
                vanishes |= place == to;
                if (place == from)
                    corner = to;
                else
                    open ^= place;
            }
            shared += vanishes;
            if (vanishes) continue;
            const Vector3 before = AreaNormal(triangle), after = AreaNormal(moved);
            if (Dot(before, after) < 0.2f * before.Length() * after.Length()) return true;
        }
        return shared != (open == 0 ? 2 : 1);
    }

    /// Returns the cost that a seam causes for a move. A seam is where colours, normals or texture
    /// coordinates change abruptly. Moving vertices along the seam is cheap. Any other move stretches one
    /// side of the seam over the other, and costs more the more the two sides differ.
    float SeamCost(uint32_t from, uint32_t to) const {
        uint32_t sides[2] = {None, None};
        for (const uint32_t number : TrianglesAt(from)) {
            if (CornerAt(number, to) != None) sides[sides[0] == None ? 0 : 1] = CornerAt(number, from);
        }
        float most = 0;
        for (const uint32_t number : TrianglesAt(from)) {
            const uint32_t corner = CornerAt(number, from);
            float change = m_looks[corner].SquaredDistance(m_looks[Counterpart(corner, to)]);
            if (corner != sides[0] && corner != sides[1]) {
                float nearest = std::numeric_limits<float>::max();
                for (const uint32_t side : sides) {
                    if (side != None)
                        nearest = std::min(nearest, m_looks[corner].SquaredDistance(m_looks[side]));
                }
                change = std::max(change, nearest);
            }
            most = std::max(most, change);
        }
        return most * (m_positions[to] - m_positions[from]).SquaredLength();
    }
    /// Returns the triangle's corner at `place` (a position that several vertices can share), or None.
    uint32_t CornerAt(uint32_t triangle, uint32_t place) const {
        for (const uint32_t corner : m_triangles[triangle]) {
            if (m_places[corner] == place) return corner;
        }
        return None;
    }
    /// Returns the vertex that replaces `vertex` when it's moved to the place `to`, a position that several
    /// vertices can share. That's the one that shares a triangle with `vertex`, so both are on the same side
    /// of a seam. If there is none, it's the one that looks most like `vertex`.
    uint32_t Counterpart(uint32_t vertex, uint32_t to) const {
        for (const uint32_t number : TrianglesAt(m_places[vertex])) {
            if (std::ranges::find(m_triangles[number], vertex) == m_triangles[number].end()) continue;
            if (const uint32_t corner = CornerAt(number, to); corner != None) return corner;
        }
        uint32_t nearest = to;
        float least = std::numeric_limits<float>::max();
        for (const uint32_t number : TrianglesAt(to)) {
            const uint32_t corner = CornerAt(number, to);
            const float distance = m_looks[vertex].SquaredDistance(m_looks[corner]);
            if (distance < least) least = distance, nearest = corner;
        }
        return nearest;
    }

    /// Finds the pieces, which are the connected parts of the mesh, and the cost of removing each one. Many
    /// models are made of boxes, which can't be simplified but can be left out.
    void FindPieces() {
        m_pieces.resize(m_vertices.size());
        std::iota(m_pieces.begin(), m_pieces.end(), 0u);
        const auto root = [&](uint32_t place) {
            while (m_pieces[place] != place) place = m_pieces[place] = m_pieces[m_pieces[place]];
            return place;
        };
        for (const Corners& t : m_triangles) {
            m_pieces[root(m_places[t[1]])] = root(m_places[t[0]]);
            m_pieces[root(m_places[t[2]])] = root(m_places[t[0]]);
        }
        struct Box {
            Vector3 low{1e30f, 1e30f, 1e30f}, high{-1e30f, -1e30f, -1e30f};
        };
        std::vector<Box> boxes(m_vertices.size());
        for (const Corners& t : m_triangles) {
            for (const uint32_t corner : t) {
                Box& box = boxes[root(m_places[corner])];
                const Vector3 p = m_positions[corner];
                box.low = {std::min(box.low.x, p.x), std::min(box.low.y, p.y), std::min(box.low.z, p.z)};
                box.high = {std::max(box.high.x, p.x), std::max(box.high.y, p.y), std::max(box.high.z, p.z)};
            }
        }
        m_pieceCosts.resize(m_vertices.size());
        for (uint32_t place = 0; place < m_vertices.size(); ++place) {
            m_pieces[place] = root(place);
            std::array<float, 3> sides{boxes[place].high.x - boxes[place].low.x,
                                       boxes[place].high.y - boxes[place].low.y,
                                       boxes[place].high.z - boxes[place].low.z};
            std::ranges::sort(sides);
            // The second-longest side decides how visible a piece is: even a long bar disappears at a
            // distance if it's thin.
            m_pieceCosts[place] = 4 * sides[1] * sides[1];
        }
    }
    /// Removes whole pieces (connected parts of the mesh), the smallest first, until `goal` triangles are
    /// left. Keeps pieces that cost more than `most`. Returns false if no piece was removed.
    bool DropPieces(float most, size_t goal) {
        if (m_triangles.size() <= goal) return false;
        const auto cost = [&](const Corners& triangle) {
            return m_pieceCosts[m_pieces[m_places[triangle[0]]]];
        };
        std::vector<float> costs;
        for (const Corners& triangle : m_triangles) {
            if (cost(triangle) <= most) costs.push_back(cost(triangle));
        }
        if (costs.empty()) return false;
        const auto last =
            costs.begin() + static_cast<ptrdiff_t>(std::min(costs.size(), m_triangles.size() - goal) - 1);
        std::ranges::nth_element(costs, last);
        m_error = std::max(m_error, *last);
        std::erase_if(m_triangles, [&](const Corners& triangle) { return cost(triangle) <= *last; });
        return true;
    }

    /// The mesh's vertices that are in use, in ascending order. All other vertex numbers in this class are
    /// indices into this list.
    std::vector<uint32_t> m_vertices;
    std::vector<Vector3> m_positions;
    std::vector<Look> m_looks;
    /// For each vertex, its place: the vertex that represents all vertices at the same position.
    std::vector<uint32_t> m_places;
    std::vector<Corners> m_triangles;
    std::vector<Quadric> m_quadrics;
    /// A piece is a connected part of the mesh, and is represented by one of its places. `m_pieces`: for each
    /// place, the one that represents its piece. `m_pieceCosts`: the cost of removing a piece, at the index
    /// of the place that represents it.
    std::vector<uint32_t> m_pieces;
    std::vector<float> m_pieceCosts;
    /// `m_around`: the triangles around each place, one place after the other. `m_first`: for each place,
    /// where its triangles begin in `m_around`.
    std::vector<uint32_t> m_first, m_around;
    float m_error = 0;
};

}  // namespace

std::vector<CoarseLevel> MakeCoarseLevels(const FineLevel& fine) {
    constexpr size_t Few = 48;
    std::vector<CoarseLevel> levels;
    if (fine.indices.size() < Few * 6 ||
        std::ranges::max(fine.indices) >= std::min(fine.vertices.size(), fine.normals.size()))
        return levels;
    Simplifier simplifier(fine);
    const auto next = [&] { return simplifier.TriangleCount() * 2 / 3; };
    for (size_t goal = next(); goal >= Few; goal = next()) {
        while (simplifier.TriangleCount() > goal && simplifier.ReduceTriangles(goal)) {
        }
        if (simplifier.TriangleCount() > goal * 5 / 4 || simplifier.TriangleCount() == 0) break;
        levels.push_back(simplifier.Level());
    }
    return levels;
}

}  // namespace engine
