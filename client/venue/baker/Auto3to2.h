#pragma once

#include <string>
#include <vector>

#include "client/venue/skinning/ECS_GPUAnimator.h"
#include "engine/assets/AssetKinds.h"
#include "engine/render/Camera.h"

/// Renders pictures of a crowd figure, for spectators who are too far away to be drawn as figures. The main
/// camera takes `frameRate` pictures per second of each clip, from every viewpoint on a ring around the
/// scene's origin. This is a tool for authors, which writes files.
///
/// The pictures are named "VIEWPOINT/CLIP_FRAME.png". Beside them, "views.txt" lists the viewpoints: index,
/// position and rotation. "anims.txt" lists the clips: name, first and last frame, what happens at the end (0
/// repeats the clip, 1 plays it once, 2 holds the last frame), and duration in seconds.
class Auto3to2 : public engine::Component {
public:
    /// Width and height of the pictures in pixels.
    int32_t textureSize = 256;
    /// Pictures per second of a clip.
    int32_t frameRate = 20;
    /// `thetaCount`: number of viewpoints on the ring. `phiHeight`: their height in metres. The ring's radius
    /// is 20 m.
    int32_t thetaCount = 36, phiHeight = 3;
    /// Output folder, with a slash at the end. If it's empty, the component logs an error and does nothing.
    std::string folder;
    /// The figure to take pictures of. Must have an ECS_GPUAnimator on its object or below it.
    engine::Ref<engine::SceneObject> female;
    engine::Ref<engine::SceneObject> male, chairRed, chairBlue;
    /// Tables that ComputeViews() reads. `blocks`: a position in each line. `chairs`: a position and a
    /// quaternion in each line, which makes seven numbers.
    engine::Asset<engine::TextFile> blocks, chairs;

    /// Takes the pictures of all clips of `female` from all viewpoints, and writes them to `folder`. Pressing
    /// S starts this, too. Does nothing if they are being taken already.
    engine::Task<> Bake();
    /// Takes a picture of the figure's current pose from each viewpoint. `action`: name of the clip.
    /// `picture`: number of the picture, counted across all clips.
    void RenderPositions(const std::string& action, int32_t picture);
    static engine::Asset<engine::Texture> ConvertToTexture2D(
        const engine::Asset<engine::RenderTexture>& picture);
    /// Adds one more viewpoint, for pictures of spectators who are far from the viewer. The viewer is always
    /// assumed to be 3 m above the 17th position in `blocks`. This point is rotated into the local axes of
    /// 10,000 chairs, and the average of the results is the new viewpoint. Throws an InvalidArgumentError if
    /// one of the tables is too short.
    void ComputeViews();

    /// Writes "views.txt" and "anims.txt", and deletes the pictures of the previous run.
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Auto3to2, (engine::Component),
                         (textureSize, frameRate, thetaCount, phiHeight, folder, female, male, chairRed,
                          chairBlue, blocks, chairs),
                         (), ())

private:
    using Clip = ECS_GPUAniamtionClip_Data;

    void AddViewpoints();
    /// Returns how many pictures are taken of a clip.
    int32_t PictureCount(const Clip& clip) const;
    /// Moves the camera to a viewpoint, and turns it to the origin.
    void MoveCamera(engine::Vector3 from);
    void ShowFrame(int32_t frame);
    void WriteViews();
    void WriteAnimations();

    /// The viewpoints.
    std::vector<engine::Vector3> _viewpoints;
    engine::Ref<ECS_GPUAnimator> _animator;
    /// The clips of the figure, sorted by their first frame.
    std::vector<Clip> _clips;
    engine::Vector3 _farView;
    engine::Ref<engine::Camera> m_camera;
    bool m_isBaking = false;
};
