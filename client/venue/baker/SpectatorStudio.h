#pragma once

#include <vector>

#include "engine/scene/Scenes.h"

/// Has Auto3to2 take pictures of many figures, one after the other, then ends the client.
///
/// They go to "spectators/" in the persistent data: a folder for each ring of viewpoints, in it one for each
/// figure, both counted from 0. The light of the scene falls on them.
class SpectatorStudio : public engine::Component {
public:
    struct Ring {
        int32_t viewpoints = 8;
        /// Of the viewpoints; their distance is 20 m.
        int32_t height = 0;
        /// Pictures for each second.
        int32_t frameRate = 3;
        bool showsChair = false;
        /// By their place among the people.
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
