#pragma once

#include <vector>

#include "engine/scene/Scenes.h"

/// Takes pictures of many crowd figures, one after the other, then quits the client. Auto3to2 renders the
/// pictures of each figure.
///
/// The pictures go to "spectators/RING/FIGURE/" in the persistent data folder. RING is the index in `rings`,
/// FIGURE the index in `people`. The scene's lights illuminate the figures.
class SpectatorStudio : public engine::Component {
public:
    struct Ring {
        int32_t viewpoints = 8;
        /// Height of the viewpoints in metres. Their horizontal distance from the figure is 20 m.
        int32_t height = 0;
        /// Pictures per second of a clip.
        int32_t frameRate = 3;
        /// Whether the pictures also show the chair on which the figure sits.
        bool showsChair = false;
        /// The figures to take pictures of, as indices in `people`.
        std::vector<int32_t> figures;

        BOOST_DESCRIBE_CLASS(Ring, (), (viewpoints, height, frameRate, showsChair, figures), (), ())
    };
    std::vector<engine::Asset<engine::Template>> people;
    engine::Ref<engine::SceneObject> chair;
    std::vector<Ring> rings;
    int32_t textureSize = 384;

    void OnStarted() override { StartTask(TakePictures()); }

    BOOST_DESCRIBE_CLASS(SpectatorStudio, (engine::Component), (people, chair, rings, textureSize), (), ())

private:
    engine::Task<> TakePictures();
    engine::Task<> TakePictures(Ring ring, engine::Asset<engine::Template> figure, std::string folder);
};
