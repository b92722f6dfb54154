#include "content/generators/shape/Polygonise.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Parallel.h"

namespace content {

namespace {

constexpr int BlockSize = 4;

/// The distances of a field at the corners of a grid. For speed, the field is evaluated only once for each
/// block of cells that is far from the solid's surface.
class Grid {
public:
    Grid(const Field& field, Box box, float cell) : m_cell(cell), m_low(box.low) {
        const Vector3 size = (box.high - box.low) / (cell * BlockSize);
        m_blocks[0] = static_cast<int>(std::ceil(size.x));
        m_blocks[1] = static_cast<int>(std::ceil(size.y));
        m_blocks[2] = static_cast<int>(std::ceil(size.z));
        for (int axis = 0; axis < 3; ++axis) m_cells[axis] = m_blocks[axis] * BlockSize;
        SampleBlocks(field);
        SampleCorners(field);
    }

    const int* CellCounts() const { return m_cells; }
    float Value(int x, int y, int z) const { return m_values[CornerIndex(x, y, z)]; }
    Vector3 PositionAt(float x, float y, float z) const { return m_low + Vector3{x, y, z} * m_cell; }
    bool IsNearSurface(int x, int y, int z) const {
        return std::isnan(m_centres[BlockIndex(x / BlockSize, y / BlockSize, z / BlockSize)]);
    }

private:
    size_t BlockIndex(int x, int y, int z) const { return (size_t(z) * m_blocks[1] + y) * m_blocks[0] + x; }
    size_t CornerIndex(int x, int y, int z) const {
        return (size_t(z) * (m_cells[1] + 1) + y) * (m_cells[0] + 1) + x;
    }

    /// Fills `m_centres` with the distance at the centre of each block. Blocks near the solid's surface get
    /// NaN instead.
    void SampleBlocks(const Field& field) {
        m_centres.resize(BlockIndex(0, 0, m_blocks[2]));
        const float reach = m_cell * BlockSize * 0.5f * 1.7321f * 1.3f;
        ParallelFor(m_blocks[2], [&](int z) {
            for (int y = 0; y < m_blocks[1]; ++y) {
                for (int x = 0; x < m_blocks[0]; ++x) {
                    const float distance = field(
                        PositionAt((x + 0.5f) * BlockSize, (y + 0.5f) * BlockSize, (z + 0.5f) * BlockSize));
                    m_centres[BlockIndex(x, y, z)] = std::fabs(distance) < reach ? NAN : distance;
                }
            }
        });
    }

    void SampleCorners(const Field& field) {
        m_values.resize(CornerIndex(0, 0, m_cells[2] + 1));
        ParallelFor(m_cells[2] + 1, [&](int z) {
            for (int y = 0; y <= m_cells[1]; ++y) {
                for (int x = 0; x <= m_cells[0]; ++x) {
                    const float far = FarValue(x, y, z);
                    m_values[CornerIndex(x, y, z)] = std::isnan(far) ? field(PositionAt(x, y, z)) : far;
                }
            }
        });
    }

    /// Returns a rough distance for a corner of the grid that is far from the solid's surface: the distance
    /// at the centre of an adjacent block. Returns NaN if one of the adjacent blocks is near the surface.
    float FarValue(int x, int y, int z) const {
        float value = 0;
        for (int side = 0; side < 8; ++side) {
            const int bx = std::clamp((x - (side & 1)) / BlockSize, 0, m_blocks[0] - 1);
            const int by = std::clamp((y - (side >> 1 & 1)) / BlockSize, 0, m_blocks[1] - 1);
            const int bz = std::clamp((z - (side >> 2)) / BlockSize, 0, m_blocks[2] - 1);
            value = m_centres[BlockIndex(bx, by, bz)];
            if (std::isnan(value)) return value;
        }
        return value;
    }

    float m_cell;
    Vector3 m_low;
    int m_blocks[3], m_cells[3];
    std::vector<float> m_centres, m_values;
};

/// Sets `middle` to the average of the points where the solid's surface crosses the cell's edges. Returns
/// false if there are no such points.
bool FindCellMiddle(const Grid& grid, int x, int y, int z, Vector3& middle) {
    float corner[8];
    int inside = 0;
    for (int i = 0; i < 8; ++i) {
        corner[i] = grid.Value(x + (i & 1), y + (i >> 1 & 1), z + (i >> 2));
        inside += corner[i] < 0;
    }
    if (inside == 0 || inside == 8) return false;
    Vector3 sum;
    int crossings = 0;
    for (int i = 0; i < 8; ++i) {
        for (int axis = 1; axis < 8; axis <<= 1) {
            const int j = i | axis;
            if (j == i || (corner[i] < 0) == (corner[j] < 0)) continue;
            const float t = corner[i] / (corner[i] - corner[j]);
            sum += Vector3{float(i & 1), float(i >> 1 & 1), float(i >> 2)} +
                   Vector3{float(axis == 1), float(axis == 2), float(axis == 4)} * t;
            ++crossings;
        }
    }
    middle = grid.PositionAt(x, y, z) +
             (sum / crossings) * (grid.PositionAt(1, 0, 0) - grid.PositionAt(0, 0, 0)).x;
    return true;
}

}  // namespace

void SnapTo(const Field& field, Surface& surface, float reach) {
    surface.normals.resize(surface.positions.size());
    constexpr int Batch = 256;
    const int count = static_cast<int>(surface.positions.size());
    ParallelFor((count + Batch - 1) / Batch, [&](int batch) {
        for (int i = batch * Batch; i < std::min(count, (batch + 1) * Batch); ++i) {
            Vector3& position = surface.positions[i];
            for (int step = 0; step < 2; ++step) {
                position -= NormalAt(field, position) * std::clamp(field(position), -reach, reach);
            }
            surface.normals[i] = NormalAt(field, position);
        }
    });
}

void ShadeFolds(Surface& surface, const Field& field, float reach) {
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        float hidden = 0;
        for (const float step : {0.35f, 1.0f}) {
            const float out = reach * step;
            hidden += std::max(1 - field(surface.positions[i] + surface.normals[i] * out) / out, 0.0f) * 0.5f;
        }
        surface.colours[i].a *= 1 - 0.8f * std::min(hidden, 1.0f);
    }
}

void Relax(const Field& field, Surface& surface, int rounds, const std::function<float(Vector3)>& freedom) {
    std::vector<std::vector<uint32_t>> neighbours(surface.VertexCount());
    for (size_t corner = 0; corner < surface.triangles.size(); ++corner) {
        const size_t next = corner % 3 == 2 ? corner - 2 : corner + 1;
        neighbours[surface.triangles[corner]].push_back(surface.triangles[next]);
    }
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
        SnapTo(field, surface, 0.01f);
    }
}

Surface Polygonise(const Field& field, Box box, float cell) {
    const Grid grid(field, box, cell);
    const int* cells = grid.CellCounts();
    Surface surface;
    std::vector<uint32_t> vertexOf(size_t(cells[0]) * cells[1] * cells[2], UINT32_MAX);
    const auto vertexAt = [&](int x, int y, int z) -> uint32_t& {
        return vertexOf[(size_t(z) * cells[1] + y) * cells[0] + x];
    };
    const int step[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (int z = 0; z < cells[2]; ++z) {
        for (int y = 0; y < cells[1]; ++y) {
            for (int x = 0; x < cells[0]; ++x) {
                if (!grid.IsNearSurface(x, y, z)) {
                    x += BlockSize - 1 - x % BlockSize;
                    continue;
                }
                Vector3 middle;
                if (!FindCellMiddle(grid, x, y, z, middle)) continue;
                vertexAt(x, y, z) = surface.Add(middle);
                // Check the three edges that begin at the cell's first corner. Where such an edge crosses the
                // surface, connect the vertices of the four cells around the edge.
                const bool inside = grid.Value(x, y, z) < 0;
                for (int axis = 0; axis < 3; ++axis) {
                    const int* a = step[axis];
                    const int* u = step[(axis + 1) % 3];
                    const int* v = step[(axis + 2) % 3];
                    if ((grid.Value(x + a[0], y + a[1], z + a[2]) < 0) == inside) continue;
                    if (x < u[0] + v[0] || y < u[1] + v[1] || z < u[2] + v[2]) continue;
                    const uint32_t p = vertexAt(x, y, z), q = vertexAt(x - u[0], y - u[1], z - u[2]),
                                   r = vertexAt(x - u[0] - v[0], y - u[1] - v[1], z - u[2] - v[2]),
                                   s = vertexAt(x - v[0], y - v[1], z - v[2]);
                    if (inside)
                        surface.AddQuad(p, q, r, s);
                    else
                        surface.AddQuad(p, s, r, q);
                }
            }
        }
    }
    SnapTo(field, surface, cell * 0.5f);
    return surface;
}

}  // namespace content
