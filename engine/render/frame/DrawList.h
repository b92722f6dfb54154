#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/render/frame/FrameData.h"
#include "engine/render/frame/MaterialDraw.h"
#include "engine/render/frame/ViewData.h"

namespace engine {

/// What one view sees, in the order in which it is drawn.
///
/// By render queue; up to 2500 near things first and like materials together, above from back to front.
/// Later, neighbours with equal mesh and material can become one call here.
class DrawList {
public:
    enum class Purpose { Picture, Shadow };

    /// Finds what is in view. Its places and bones go to `data`, which has to be uploaded before Draw().
    void Collect(const View& view, const std::array<Plane, 6>& planes, const Lighting& lighting,
                 Purpose purpose, FrameData& data);
    /// Draws the queues from `lowest` to `highest`.
    void Draw(int lowest, int highest, const FrameData& data, bool upsideDown = false);

    size_t Count() const { return m_items.size(); }

private:
    struct Item {
        const Material* material;
        MaterialDraw* draw;
        MaterialDraw::Use* use;
        const ShaderValues* block;
        uint32_t vertexArray;
        uint32_t indexType;
        GpuMesh::Part part;
        FrameData::Placed placed;
        bool mirrored;
    };
    struct Order {
        uint64_t key;
        uint32_t item;
    };

    void AddRenderer(size_t place, const View& view, const Lighting& lighting, Purpose purpose,
                     FrameData& data);
    void Sort();

    std::vector<Item> m_items;
    std::vector<Order> m_order, m_spare;
};

}  // namespace engine
