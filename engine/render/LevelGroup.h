#pragma once

#include <vector>

#include "engine/render/Renderer.h"

namespace engine {

/// Shows one of several models of an object, depending on the object's height on the screen.
class LevelGroup : public Component {
public:
    struct Level {
        /// If the object takes up less than this part of the screen's height (from 0 to 1), the next level is
        /// shown instead.
        float height = 0;
        std::vector<Ref<Renderer>> renderers;
    };

    /// Levels from fine to coarse. If the object is smaller than the `height` of the last level, nothing is
    /// drawn.
    std::vector<Level> levels;

    /// Calculates the bounds of the object, in its local space, from the meshes of all levels. Called
    /// automatically when the component starts.
    void RecalculateBounds();
    const Bounds& GetBounds() const { return m_bounds; }

    void OnStarted() override { RecalculateBounds(); }
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(LevelGroup, (Component), (levels), (), ())

private:
    /// Bounds of all levels together, in the object's local space.
    Bounds m_bounds;
    /// Index of the level that is shown. `levels.size()` if the object is too small for all of them, and
    /// SIZE_MAX if no level has been chosen yet.
    size_t m_shownLevel = SIZE_MAX;
};
BOOST_DESCRIBE_STRUCT(LevelGroup::Level, (), (height, renderers))

}  // namespace engine
