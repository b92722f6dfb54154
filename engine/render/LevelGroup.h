#pragma once

#include <vector>

#include "engine/render/Renderer.h"

namespace engine {

/// Shows one of several models of a thing, by how much of the picture's height it takes.
class LevelGroup : public Component {
public:
    struct Level {
        /// From this share on, 0 to 1; less shows the next one.
        float height = 0;
        std::vector<Ref<Renderer>> renderers;
    };

    /// From fine to coarse. What is smaller than the last one's height isn't drawn.
    std::vector<Level> levels;

    /// Where the thing is and how large, from what all its renderers show. Done once when it starts.
    void RecalculateBounds();
    const Bounds& GetBounds() const { return m_bounds; }

    void OnStarted() override { RecalculateBounds(); }
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(LevelGroup, (Component), (levels), (), ())

private:
    /// In the own space.
    Bounds m_bounds;
    size_t m_shown = SIZE_MAX;
};
BOOST_DESCRIBE_STRUCT(LevelGroup::Level, (), (height, renderers))

}  // namespace engine
