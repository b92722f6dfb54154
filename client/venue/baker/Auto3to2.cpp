#include "client/venue/baker/Auto3to2.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "client/venue/skinning/ECS_GPUSkinMesh.h"
#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"

using engine::Format;
using engine::Vector3;

namespace {

/// Clip name for pictures without the figure, which show an empty seat.
constexpr auto EmptySeat = "empty_red";
constexpr float RingRadius = 20;

/// Returns the name of a clip with slashes replaced, for use in a file name.
std::string FileName(std::string action) {
    std::ranges::replace_if(
        action, [](char c) { return c == '/' || c == '\\'; }, '_');
    return action;
}

/// Deletes the pictures in a folder. Leaves all other files alone, since they aren't ours.
void RemovePictures(const std::string& folder) {
    for (const std::string& file : engine::files::List(folder)) {
        const bool isInSubfolder = file.find('/') != file.npos;
        if (!isInSubfolder && file.ends_with(".png")) engine::files::Remove(folder + "/" + file);
    }
}

/// Reads a table with a line for each row, and commas between its numbers. Each row of the result has
/// `columns` numbers: missing ones are 0, further ones are ignored. Throws an InvalidArgumentError if
/// there is no file.
std::vector<std::vector<float>> ReadNumbers(const engine::Asset<engine::TextFile>& file, size_t columns) {
    if (!file) throw engine::InvalidArgumentError("The file with the blocks or the chairs is missing");
    std::vector<std::vector<float>> rows;
    for (const std::string& line : engine::Split(engine::Trim(file->Text()), "\n")) {
        std::vector<float>& numbers = rows.emplace_back();
        for (const std::string& cell : engine::Split(engine::Trim(line), ","))
            numbers.push_back(static_cast<float>(engine::ParseFloat(cell).value_or(0)));
        numbers.resize(columns);
    }
    return rows;
}

}  // namespace

void Auto3to2::OnStarted() {
    m_camera = engine::Camera::Main().Get();
    _animator = female ? female->GetComponentBelow<ECS_GPUAnimator>(/*withInactive=*/true).Get() : nullptr;
    if (folder.empty() || !m_camera || !_animator || !_animator->animationData)
        return engine::LogError(
            "Can't render images of figures: the folder, the main camera or an animated figure is missing");

    AddViewpoints();
    m_camera->target = engine::Asset<engine::RenderTexture>::Make(engine::TextureDescription{
        .width = textureSize, .height = textureSize, .depthBits = 32, .samples = 4});
    engine::RenderTexture::SetActive(m_camera->target);

    // The pictures are numbered in the order of the clips.
    _clips = _animator->animationData->clips;
    std::ranges::sort(_clips, {}, &Clip::startFrame);

    WriteViews();
    WriteAnimations();
}

/// Adds the viewpoints from which pictures are taken. They form a ring around the figure. In spite of its
/// name, `phiHeight` isn't an angle, but the ring's height in metres.
void Auto3to2::AddViewpoints() {
    for (int32_t i = 0; i < thetaCount; ++i) {
        const float angle =
            2 * std::numbers::pi_v<float> * static_cast<float>(i) / static_cast<float>(thetaCount);
        _viewpoints.push_back(
            {RingRadius * std::cos(angle), static_cast<float>(phiHeight), RingRadius * std::sin(angle)});
    }
}

void Auto3to2::MoveCamera(Vector3 from) {
    m_camera->Transform().SetPositionAndRotation(from, engine::Quaternion::LookRotation(-from));
}

/// Writes "views.txt", which lists the viewpoints, and prepares a folder for the pictures of each viewpoint.
void Auto3to2::WriteViews() {
    std::string lines;
    for (size_t i = 0; i < _viewpoints.size(); ++i) {
        // The table needs the camera's rotation at this viewpoint.
        MoveCamera(_viewpoints[i]);

        const std::string pictureFolder = Format("{0}{1}", folder, i);
        RemovePictures(pictureFolder);
        engine::files::CreateFolder(pictureFolder);

        const Vector3 p = _viewpoints[i];
        const engine::Quaternion q = m_camera->Transform().Rotation();
        lines += Format("{0},{1},{2},{3},{4},{5},{6},{7}\n", i, p.x, p.y, p.z, q.x, q.y, q.z, q.w);
    }
    engine::files::Write(folder + "views.txt", lines);
}

int32_t Auto3to2::PictureCount(const Clip& clip) const {
    return clip.totalFrame * frameRate / std::max(clip.fps, 1);
}

/// Writes "anims.txt", which tells which pictures belong to which clip.
void Auto3to2::WriteAnimations() {
    // Name, first picture, last picture, what happens at the end, and duration in seconds.
    constexpr auto Line = "{0},{1},{2},{3},{4}\n";
    constexpr int Repeat = 0, PlayOnce = 1, HoldLast = 2;

    // The empty seat has a single picture, number 0, which is held.
    std::string lines = Format(Line, EmptySeat, 0, 0, HoldLast, 1.0f / static_cast<float>(frameRate));
    int32_t first = 1;
    for (const Clip& clip : _clips) {
        const int32_t count = PictureCount(clip);
        const int atEnd = clip.wrapMode == GPUWrapMode::Once ? PlayOnce : Repeat;
        const float duration =
            static_cast<float>(clip.totalFrame) / static_cast<float>(std::max(clip.fps, 1));
        lines += Format(Line, clip.clipName, first, first + count - 1, atEnd, duration);
        first += count;
    }
    engine::files::Write(folder + "anims.txt", lines);
}

void Auto3to2::OnFrame() {
    if (!m_isBaking && engine::Input::Get().KeyWentDown(engine::ui::KeyCode('s'))) StartTask(Bake());
}

/// Shows a frame of the animation on all parts of the figure, always in full detail.
void Auto3to2::ShowFrame(int32_t frame) {
    for (ECS_GPUSkinMesh* part : female->GetComponentsBelow<ECS_GPUSkinMesh>()) {
        part->SetLodLevel(0);
        part->SetFrameIndex(frame);
    }
}

engine::Task<> Auto3to2::Bake() {
    if (_clips.empty() || m_isBaking) co_return;
    m_isBaking = true;
    engine::Clock& clock = engine::Application::Get().clock;
    // Double the speed of game time. This halves the waits between the pictures.
    const float usualTimeScale = clock.TimeScale();
    clock.SetTimeScale(2);

    // Picture 0 shows the empty seat, so hide the figure. In spite of its name, `female` can be any figure.
    int32_t picture = 0;
    female->SetActive(false);
    RenderPositions(EmptySeat, picture);
    female->SetActive(true);

    for (const Clip& clip : _clips) {
        const int32_t count = PictureCount(clip);
        for (int32_t i = 0; i < count; ++i) {
            ++picture;
            const int32_t frameInClip = clip.totalFrame * i / count;
            ShowFrame(clip.startFrame + frameInClip);
            RenderPositions(clip.clipName, picture);
            // Taking the pictures blocks the client. Let it run for a moment before the next ones.
            co_await engine::Seconds(0.1f);
        }
    }

    clock.SetTimeScale(usualTimeScale);
    m_isBaking = false;
}

void Auto3to2::RenderPositions(const std::string& action, int32_t picture) {
    engine::LogInfo("{0}:{1}", action, picture);
    for (size_t i = 0; i < _viewpoints.size(); ++i) {
        MoveCamera(_viewpoints[i]);
        m_camera->Render();
        const std::string file = Format("{0}{1}/{2}_{3}.png", folder, i, FileName(action), picture);
        engine::files::Write(file, ConvertToTexture2D(m_camera->target)->EncodePng());
    }
}

engine::Asset<engine::Texture> Auto3to2::ConvertToTexture2D(
    const engine::Asset<engine::RenderTexture>& picture) {
    return engine::RenderTexture::Read(picture);
}

/// Adds the direction from which the viewer sees an average chair.
void Auto3to2::ComputeViews() {
    // The viewer is always assumed to be 3 m above the 17th block.
    constexpr size_t ViewerBlock = 16, ChairCount = 10000;
    constexpr float ViewerHeight = 3;
    const auto blockRows = ReadNumbers(blocks, /*columns=*/3);
    const auto chairRows = ReadNumbers(chairs, /*columns=*/7);
    if (blockRows.size() <= ViewerBlock || chairRows.size() < ChairCount)
        throw engine::InvalidArgumentError("There are too few blocks or chairs");

    // Pictures are taken of a figure on a chair that isn't rotated. So rotate the viewer instead, into the
    // local axes of each chair. Where the chair stands has no effect.
    const std::vector<float>& block = blockRows[ViewerBlock];
    const Vector3 viewer{block[0], block[1] + ViewerHeight, block[2]};
    std::vector<Vector3> localViewers;
    for (const std::vector<float>& n : chairRows) {
        const Vector3 position{n[0], n[1], n[2]};
        const engine::Quaternion rotation{n[3], n[4], n[5], n[6]};
        const auto chair = engine::Matrix::Compose(position, rotation, Vector3::One());
        localViewers.push_back(chair.Inverse().TransformDirection(viewer));
    }

    // The new viewpoint is the average for `ChairCount` chairs. If there are more, it's arbitrary which ones
    // count: rotating a vector keeps its length, so this order only depends on rounding errors.
    std::ranges::sort(localViewers, {}, [](Vector3 local) { return local.SquaredLength(); });
    _farView = {};
    for (size_t i = 0; i < ChairCount; ++i) _farView += localViewers[i] / static_cast<float>(ChairCount);
    _viewpoints.push_back(_farView);
}
