#pragma once

#include <string>
#include <vector>

#include "client/venue/skinning/ECS_GPUAnimator.h"
#include "engine/assets/AssetKinds.h"
#include "engine/render/Camera.h"

/// Takes pictures of a figure of the crowd for those who are too far away to be figures: the main camera goes
/// round the scene's origin, and the figure through all its clips. A tool for authors, which writes files.
///
/// Beside the pictures, "VIEWPOINT/CLIP_FRAME.png", the folder gets "views.txt" with the viewpoints' numbers,
/// places and rotations, and "anims.txt" with the clips: name, first and last frame, how it ends (0 again
/// from the start, 1 once), seconds.
class Auto3to2 : public engine::Component {
public:
    /// Pixels a side.
    int32_t textureSize = 256;
    /// Pictures for each second of a clip.
    int32_t frameRate = 20;
    /// Viewpoints on the ring, and its height; it's 20 m away.
    int32_t thetaCount = 36, phiHeight = 3;
    /// Ends with a slash. Without one nothing happens.
    std::string folder;
    /// Who is shown; has an ECS_GPUAnimator on it or below.
    engine::Ref<engine::SceneObject> female;
    engine::Ref<engine::SceneObject> male, chairRed, chairBlue;
    /// For ComputeViews(): points with three numbers a line, and chairs with seven.
    engine::Asset<engine::TextFile> blocks, chairs;

    /// What the key S starts.
    engine::Task<> Bake();
    void RenderPositions(const std::string& action, int32_t frame);
    static engine::Asset<engine::Texture> ConvertToTexture2D(
        const engine::Asset<engine::RenderTexture>& picture);
    /// Adds the direction from which people on the chairs see the 17th block point, as the nearest 10,000
    /// have it in the middle. Throws when there are fewer.
    void ComputeViews();

    /// Writes both lists, and removes the pictures of an earlier time.
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Auto3to2, (engine::Component),
                         (textureSize, frameRate, thetaCount, phiHeight, folder, female, male, chairRed,
                          chairBlue, blocks, chairs),
                         (), ())

private:
    using Clip = ECS_GPUAniamtionClip_Data;

    int32_t FramesOf(const Clip& clip) const;
    void Look(engine::Vector3 from);
    void Pose(int32_t frame);
    void WriteViews();
    void WriteAnimations();

    std::vector<engine::Vector3> _positions;
    engine::Ref<ECS_GPUAnimator> _animation;
    /// In the order of their frames.
    std::vector<Clip> _clips;
    engine::Vector3 _farView;
    engine::Ref<engine::Camera> m_camera;
    bool m_works = false;
};
