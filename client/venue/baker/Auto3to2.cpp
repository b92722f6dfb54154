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

std::vector<std::vector<float>> ReadNumbers(const engine::Asset<engine::TextFile>& file, size_t columns) {
    if (!file) throw engine::InvalidArgumentError("The file with the blocks or the chairs is missing");
    std::vector<std::vector<float>> lines;
    for (const std::string& line : engine::Split(engine::Trim(file->Text()), "\n")) {
        std::vector<float>& numbers = lines.emplace_back();
        for (const std::string& cell : engine::Split(engine::Trim(line), ","))
            numbers.push_back(static_cast<float>(engine::ParseFloat(cell).value_or(0)));
        numbers.resize(columns);
    }
    return lines;
}

}  // namespace

void Auto3to2::OnStarted() {
    m_camera = engine::Camera::Main().Get();
    _animation = female ? female->GetComponentBelow<ECS_GPUAnimator>(true).Get() : nullptr;
    if (folder.empty() || !m_camera || !_animation || !_animation->animationData)
        return engine::LogError(
            "Can't render images of figures: the folder, the main camera or an animated figure is missing");

    for (int32_t i = 0; i < thetaCount; ++i) {
        const float angle =
            2 * std::numbers::pi_v<float> * static_cast<float>(i) / static_cast<float>(thetaCount);
        _positions.push_back(
            {RingRadius * std::cos(angle), static_cast<float>(phiHeight), RingRadius * std::sin(angle)});
    }
    m_camera->target = engine::Asset<engine::RenderTexture>::Make(engine::TextureDescription{
        .width = textureSize, .height = textureSize, .depthBits = 32, .samples = 4});
    engine::RenderTexture::SetActive(m_camera->target);
    _clips = _animation->animationData->clips;
    std::ranges::sort(_clips, {}, &Clip::startFrame);
    WriteViews();
    WriteAnimations();
}

void Auto3to2::MoveCamera(Vector3 from) {
    m_camera->Transform().SetPositionAndRotation(from, engine::Quaternion::LookRotation(-from));
}

void Auto3to2::WriteViews() {
    std::string lines;
    for (size_t i = 0; i < _positions.size(); ++i) {
        MoveCamera(_positions[i]);
        const std::string own = Format("{0}{1}", folder, i);
        for (const std::string& file : engine::files::List(own)) {
            // Delete only pictures: other files in this folder aren't ours.
            if (file.find('/') == file.npos && file.ends_with(".png"))
                engine::files::Remove(own + "/" + file);
        }
        engine::files::CreateFolder(own);
        const Vector3 p = _positions[i];
        const engine::Quaternion q = m_camera->Transform().Rotation();
        lines += Format("{0},{1},{2},{3},{4},{5},{6},{7}\n", i, p.x, p.y, p.z, q.x, q.y, q.z, q.w);
    }
    engine::files::Write(folder + "views.txt", lines);
}

int32_t Auto3to2::PictureCount(const Clip& clip) const {
    return clip.totalFrame * frameRate / std::max(clip.fps, 1);
}

void Auto3to2::WriteAnimations() {
    constexpr auto Line = "{0},{1},{2},{3},{4}\n";
    std::string lines = Format(Line, EmptySeat, 0, 0, 2, 1.0f / static_cast<float>(frameRate));
    int32_t first = 1;
    for (const Clip& clip : _clips) {
        const int32_t count = PictureCount(clip);
        lines +=
            Format(Line, clip.clipName, first, first + count - 1, clip.wrapMode == GPUWrapMode::Once ? 1 : 0,
                   static_cast<float>(clip.totalFrame) / static_cast<float>(std::max(clip.fps, 1)));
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
    const float scale = clock.TimeScale();
    clock.SetTimeScale(2);
    int32_t number = 0;
    female->SetActive(false);
    RenderPositions(EmptySeat, number);
    female->SetActive(true);
    for (const Clip& clip : _clips) {
        const int32_t count = PictureCount(clip);
        for (int32_t i = 0; i < count; ++i) {
            ShowFrame(clip.startFrame + clip.totalFrame * i / count);
            RenderPositions(clip.clipName, ++number);
            co_await engine::Seconds(0.1f);
        }
    }
    clock.SetTimeScale(scale);
    m_isBaking = false;
}

void Auto3to2::RenderPositions(const std::string& action, int32_t frame) {
    engine::LogInfo("{0}:{1}", action, frame);
    for (size_t i = 0; i < _positions.size(); ++i) {
        MoveCamera(_positions[i]);
        m_camera->Render();
        engine::files::Write(Format("{0}{1}/{2}_{3}.png", folder, i, FileName(action), frame),
                             ConvertToTexture2D(m_camera->target)->EncodePng());
    }
}

engine::Asset<engine::Texture> Auto3to2::ConvertToTexture2D(
    const engine::Asset<engine::RenderTexture>& picture) {
    return engine::RenderTexture::Read(picture);
}

void Auto3to2::ComputeViews() {
    constexpr size_t Block = 16, Nearest = 10000;
    const auto points = ReadNumbers(blocks, 3), seats = ReadNumbers(chairs, 7);
    if (points.size() <= Block || seats.size() < Nearest)
        throw engine::InvalidArgumentError("There are too few blocks or chairs");
    const Vector3 seen{points[Block][0], points[Block][1] + 3, points[Block][2]};
    std::vector<Vector3> ways;
    for (const std::vector<float>& n : seats) {
        const auto chair =
            engine::Matrix::Compose({n[0], n[1], n[2]}, {n[3], n[4], n[5], n[6]}, Vector3::One());
        ways.push_back(chair.Inverse().TransformDirection(seen));
    }
    std::ranges::sort(ways, {}, [](Vector3 way) { return way.SquaredLength(); });
    _farView = {};
    for (size_t i = 0; i < Nearest; ++i) _farView += ways[i] / static_cast<float>(Nearest);
    _positions.push_back(_farView);
}
