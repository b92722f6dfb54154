#include "content/generators/shape/Polygonise.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Parallel.h"

namespace content {

namespace {

/// Number of cells along each edge of a block: see Grid.
constexpr int BlockSize = 4;

/// The distances of a field at the corners of a grid. For speed, the field is evaluated only once for each
/// block of cells that is far from the solid's surface.
class Grid {
public:
    Grid(const Field& field, Box box, float cellWidth) : m_cellWidth(cellWidth), m_low(box.low) {
        // Fill the box with whole blocks. `size` is in blocks.
        const Vector3 size = (box.high - box.low) / (cellWidth * BlockSize);
        m_blocks[0] = static_cast<int>(std::ceil(size.x));
        m_blocks[1] = static_cast<int>(std::ceil(size.y));
        m_blocks[2] = static_cast<int>(std::ceil(size.z));
        for (int axis = 0; axis < 3; ++axis) m_cells[axis] = m_blocks[axis] * BlockSize;
        SampleBlocks(field);
        SampleCorners(field);
    }

    const int* CellCounts() const { return m_cells; }
    /// Returns the field's distance at a corner of the cells.
    float DistanceAt(int x, int y, int z) const { return m_cornerDistances[CornerIndex(x, y, z)]; }
    Vector3 PositionAt(float x, float y, float z) const { return m_low + Vector3{x, y, z} * m_cellWidth; }
    bool IsNearSurface(int x, int y, int z) const {
        return std::isnan(m_blockDistances[BlockIndex(x / BlockSize, y / BlockSize, z / BlockSize)]);
    }

private:
    size_t BlockIndex(int x, int y, int z) const { return (size_t(z) * m_blocks[1] + y) * m_blocks[0] + x; }
    size_t CornerIndex(int x, int y, int z) const {
        return (size_t(z) * (m_cells[1] + 1) + y) * (m_cells[0] + 1) + x;
    }

    /// Fills `m_blockDistances` with the distance at the centre of each block. Blocks near the solid's
    /// surface get NaN instead.
    void SampleBlocks(const Field& field) {
        const size_t blockCount = BlockIndex(0, 0, m_blocks[2]);
        m_blockDistances.resize(blockCount);
        // The surface can cross a block only if it is nearer to the centre than half the block's diagonal.
        // Add a margin, since distances may be a little too large.
        constexpr float RootOf3 = 1.7321f, Margin = 1.3f;
        const float reach = m_cellWidth * BlockSize * 0.5f * RootOf3 * Margin;
        ParallelFor(m_blocks[2], [&](int z) {
            for (int y = 0; y < m_blocks[1]; ++y) {
                for (int x = 0; x < m_blocks[0]; ++x) {
                    const float distance = field(
                        PositionAt((x + 0.5f) * BlockSize, (y + 0.5f) * BlockSize, (z + 0.5f) * BlockSize));
                    const bool isNearSurface = std::fabs(distance) < reach;
                    m_blockDistances[BlockIndex(x, y, z)] = isNearSurface ? NAN : distance;
                }
            }
        });
    }

    /// Fills `m_cornerDistances` with the distance at each corner of the cells.
    void SampleCorners(const Field& field) {
        const size_t cornerCount = CornerIndex(0, 0, m_cells[2] + 1);
        m_cornerDistances.resize(cornerCount);
        ParallelFor(m_cells[2] + 1, [&](int z) {
            for (int y = 0; y <= m_cells[1]; ++y) {
                for (int x = 0; x <= m_cells[0]; ++x) {
                    // Call the field, which is slow, only near the surface.
                    const float roughDistance = RoughDistance(x, y, z);
                    const bool isNearSurface = std::isnan(roughDistance);
                    m_cornerDistances[CornerIndex(x, y, z)] =
                        isNearSurface ? field(PositionAt(x, y, z)) : roughDistance;
                }
            }
        });
    }

    /// Returns a rough distance for a corner of the grid that is far from the solid's surface: the distance
    /// at the centre of any adjacent block. Returns NaN if one of these blocks is near the surface.
    float RoughDistance(int x, int y, int z) const {
        float distance = 0;
        // Up to eight blocks meet at the corner. Each bit of `i` selects the lower or the upper one on an
        // axis.
        for (int i = 0; i < 8; ++i) {
            const int bx = std::clamp((x - (i & 1)) / BlockSize, 0, m_blocks[0] - 1);
            const int by = std::clamp((y - (i >> 1 & 1)) / BlockSize, 0, m_blocks[1] - 1);
            const int bz = std::clamp((z - (i >> 2)) / BlockSize, 0, m_blocks[2] - 1);
            distance = m_blockDistances[BlockIndex(bx, by, bz)];
            if (std::isnan(distance)) return distance;
        }
        return distance;
    }

    /// `m_cellWidth` is in metres. `m_low`: position of the grid's first corner.
    float m_cellWidth;
    Vector3 m_low;
    /// Numbers of blocks and of cells along each axis.
    int m_blocks[3], m_cells[3];
    std::vector<float> m_blockDistances, m_cornerDistances;
};

/// Sets `middle` to the average of the points where the solid's surface crosses the cell's edges. Returns
/// false if there are no such points.
bool FindCellMiddle(const Grid& grid, int x, int y, int z, Vector3& middle) {
    // The distances at the cell's corners. Bits 0, 1 and 2 of a corner's index are its x, y and z in the
    // cell.
    float distances[8];
    int insideCount = 0;
    for (int i = 0; i < 8; ++i) {
        distances[i] = grid.DistanceAt(x + (i & 1), y + (i >> 1 & 1), z + (i >> 2));
        insideCount += distances[i] < 0;
    }
    const bool isCrossed = insideCount > 0 && insideCount < 8;
    if (!isCrossed) return false;

    // Each edge of the cell runs from a corner `i` to the corner `j` that has one more bit. `sum`: the points
    // where edges are crossed, relative to the cell's first corner, in cells.
    Vector3 sum;
    int crossings = 0;
    for (int i = 0; i < 8; ++i) {
        for (int axis = 1; axis < 8; axis <<= 1) {
            const int j = i | axis;
            if (j == i) continue;
            const bool isEdgeCrossed = (distances[i] < 0) != (distances[j] < 0);
            if (!isEdgeCrossed) continue;
            const float t = distances[i] / (distances[i] - distances[j]);  // from 0 at `i` to 1 at `j`
            sum += Vector3{float(i & 1), float(i >> 1 & 1), float(i >> 2)} +
                   Vector3{float(axis == 1), float(axis == 2), float(axis == 4)} * t;
            ++crossings;
        }
    }
    const float cellWidth = (grid.PositionAt(1, 0, 0) - grid.PositionAt(0, 0, 0)).x;
    middle = grid.PositionAt(x, y, z) + (sum / crossings) * cellWidth;
    return true;
}

/// The index of the vertex in each cell of a grid.
class CellVertices {
public:
    explicit CellVertices(const int* cellCounts)
        : m_columns(cellCounts[0]),
          m_rows(cellCounts[1]),
          m_vertices(size_t(cellCounts[0]) * cellCounts[1] * cellCounts[2], UINT32_MAX) {}

    uint32_t& At(int x, int y, int z) { return m_vertices[(size_t(z) * m_rows + y) * m_columns + x]; }

private:
    int m_columns, m_rows;
    std::vector<uint32_t> m_vertices;
};

/// Checks the three edges that begin at the cell's first corner. Where such an edge crosses the solid's
/// surface, connects the vertices of the four cells around the edge.
void ConnectCells(const Grid& grid, CellVertices& vertices, int x, int y, int z, Surface& surface) {
    constexpr int Steps[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const bool isInside = grid.DistanceAt(x, y, z) < 0;
    for (int axis = 0; axis < 3; ++axis) {
        // The edge goes one step along this axis. The other three cells around it are one step back on the
        // other axes, `u` and `v`.
        const int* along = Steps[axis];
        const int* u = Steps[(axis + 1) % 3];
        const int* v = Steps[(axis + 2) % 3];
        const bool isCrossed = (grid.DistanceAt(x + along[0], y + along[1], z + along[2]) < 0) != isInside;
        if (!isCrossed) continue;
        // At the border of the grid, there are fewer than four cells around the edge.
        const bool isAtBorder = x < u[0] + v[0] || y < u[1] + v[1] || z < u[2] + v[2];
        if (isAtBorder) continue;

        const uint32_t p = vertices.At(x, y, z);
        const uint32_t q = vertices.At(x - u[0], y - u[1], z - u[2]);
        const uint32_t r = vertices.At(x - u[0] - v[0], y - u[1] - v[1], z - u[2] - v[2]);
        const uint32_t s = vertices.At(x - v[0], y - v[1], z - v[2]);
        // The front of the triangles faces out of the solid.
        if (isInside)
            surface.AddQuad(p, q, r, s);
        else
            surface.AddQuad(p, s, r, q);
    }
}

}  // namespace

// Moves the vertices exactly onto the solid's surface, and takes their normals from there.
void SnapTo(const Field& field, Surface& surface, float reach) {
    surface.normals.resize(surface.positions.size());
    constexpr int Batch = 256;
    ParallelForBatches(static_cast<int>(surface.positions.size()), Batch, [&](int i) {
        Vector3& position = surface.positions[i];
        // Move along the normal. The field's distances are only approximate, so the first step may end beside
        // the surface.
        for (int step = 0; step < 2; ++step) {
            position -= NormalAt(field, position) * std::clamp(field(position), -reach, reach);
        }
        surface.normals[i] = NormalAt(field, position);
    });
}

// Darkens vertices that have another part of the solid less than about `reach` metres above them. The alpha
// of their colour is how much of the sky they see.
void ShadeFolds(Surface& surface, const Field& field, float reach) {
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        // Check two points above the vertex. Over a flat surface, their distance from the solid is their
        // height. It is smaller if another part of the solid is near.
        float hidden = 0;
        for (const float share : {0.35f, 1.0f}) {
            const float height = reach * share;
            const float distance = field(surface.positions[i] + surface.normals[i] * height);
            hidden += std::max(1 - distance / height, 0.0f) * 0.5f;
        }
        surface.colours[i].a *= 1 - 0.8f * std::min(hidden, 1.0f);
    }
}

// Makes the triangles more even: moves each vertex towards the middle of its neighbours, several times.
// `freedom` returns how freely vertices may move at a position, from 0 to 1. If it is null, all move freely.
void Relax(const Field& field, Surface& surface, int rounds, const std::function<float(Vector3)>& freedom) {
    // Around a vertex inside the surface, each neighbour is the next corner in exactly one triangle, so it's
    // listed once.
    std::vector<std::vector<uint32_t>> neighbours(surface.VertexCount());
    for (size_t corner = 0; corner < surface.triangles.size(); ++corner) {
        const size_t next = corner % 3 == 2 ? corner - 2 : corner + 1;
        neighbours[surface.triangles[corner]].push_back(surface.triangles[next]);
    }

    // Open borders stay where they are: their vertices get no neighbours.
    for (const auto& border : Borders(surface)) {
        for (const uint32_t vertex : border) neighbours[vertex].clear();
    }
    for (int round = 0; round < rounds; ++round) {
        const std::vector<Vector3> old = surface.positions;
        for (size_t i = 0; i < old.size(); ++i) {
            if (neighbours[i].empty()) continue;
            Vector3 sum;
            for (const uint32_t other : neighbours[i]) sum += old[other];
            const Vector3 middle = sum / static_cast<float>(neighbours[i].size());
            surface.positions[i] = Lerp(old[i], middle, 0.5f * (freedom ? freedom(old[i]) : 1.0f));
        }
        // The middle of the neighbours of a vertex isn't on the surface where this is curved.
        SnapTo(field, surface, /*reach=*/0.01f);
    }
}

// Returns the solid's surface as triangles: one vertex for each cell of a grid that the surface crosses, and
// triangles between neighbouring cells.
Surface Polygonise(const Field& field, Box box, float cell) {
    const Grid grid(field, box, cell);
    const int* cellCounts = grid.CellCounts();
    Surface surface;
    CellVertices vertices(cellCounts);
    for (int z = 0; z < cellCounts[2]; ++z) {
        for (int y = 0; y < cellCounts[1]; ++y) {
            for (int x = 0; x < cellCounts[0]; ++x) {
                if (!grid.IsNearSurface(x, y, z)) {
                    // Skip the cells up to the next block. The loop itself adds the last 1.
                    x += BlockSize - 1 - x % BlockSize;
                    continue;
                }
                Vector3 middle;
                if (!FindCellMiddle(grid, x, y, z, middle)) continue;
                vertices.At(x, y, z) = surface.Add(middle);
                // This cell is the last one around the edges that begin at its first corner. So all vertices
                // that ConnectCells() needs exist by now.
                ConnectCells(grid, vertices, x, y, z, surface);
            }
        }
    }
    SnapTo(field, surface, /*reach=*/cell * 0.5f);
    return surface;
}

}  // namespace content
