#include "client/facade/tools/DeveloperTools.h"

#include <cmath>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/input/Input.h"
#include "engine/render/Material.h"
#include "engine/render/Shader.h"
#include "engine/scene/Application.h"

using engine::Asset;
using engine::Colour;
using engine::RenderTexture;
using engine::Texture;
using engine::Vector3;

namespace {

std::string ToolsFolder() { return engine::folders::Persistent() + "/Tools"; }

/// Returns a copy of `source` with this size. If `material` isn't null, draws the copy with it.
Asset<Texture> RenderCopy(const Asset<Texture>& source, int width, int height,
                          const Asset<engine::Material>& material) {
    const auto target = RenderTexture::GetTemporary({.width = width, .height = height});
    if (material)
        engine::DrawTexture(source, target, *material);
    else
        engine::DrawTexture(source, target);
    auto picture = RenderTexture::Read(target);
    RenderTexture::ReleaseTemporary(target);
    return picture;
}

}  // namespace

// --- Images and videos

/// Tests WarpBorders().
void ProcessPic::Save1() {
    const Asset<Texture> source = DeCompress(sourceTex);
    SaveTextureToPNG(source, ToolsFolder(), "source");

    // Resize the image to `w2` x `h2` pixels. Its middle, `x0` x `y0` pixels, keeps its scale.
    const auto warped = Telvo::Tools::WarpBorders(*source, w2, h2, x0, y0);
    SaveTextureToPNG(warped, ToolsFolder(), "testpng");

    // Convert the result back, to compare it with the original.
    const auto back = Telvo::Tools::UnwarpBorders(*warped, source->Width(), source->Height(), x0, y0);
    SaveTextureToPNG(back, ToolsFolder(), "testpng2");
}

bool ProcessPic::SaveTextureToPNG(const Asset<Texture>& tex, const std::string& path,
                                  const std::string& pngName) {
    engine::LogInfo("start save png");
    return ProcessVideo::SaveTextureToPNG(tex, path, pngName);
}

Asset<Texture> ProcessPic::DeCompress(const Asset<Texture>& source) {
    const bool isReadable = !source->Bytes().empty();
    if (isReadable) return source;
    return RenderCopy(source, source->Width(), source->Height(), /*material=*/nullptr);
}

void ProcessVideo::OnStarted() {
    vp = GetComponent<engine::VideoPlayer>();
    if (!vp) {
        engine::LogError("{0} has no VideoPlayer whose frames could be saved", Owner().Name());
        return;
    }
    vp->frameReady += {this, &ProcessVideo::OnNewFrame};
    // If `film` is empty, another component has to open a film.
    if (!film.empty()) vp->Open(film, /*play=*/true);
}

/// Draws the video player's new frame with the material `mt`, and writes the result to a file. Skips frames
/// before `startFrameIdx`.
void ProcessVideo::OnNewFrame(int frameIdx) {
    if (frameIdx < startFrameIdx) return;
    // In spite of its log level, this isn't an error.
    engine::LogError("frameIdx: {0}", frameIdx);
    ++framesValue;
    SaveGradient(vp->Picture(), frameIdx);
}

void ProcessVideo::SaveGradient(const Asset<Texture>& source, int frameIdx) const {
    Save(*RenderCopy(source, w2, h2, mt), frameIdx);
}

void ProcessVideo::Save1(const Asset<Texture>& sourceTex, int frameIdx) const {
    const Asset<Texture> readable = DeCompress(sourceTex);
    const Asset<Texture> warped = Telvo::Tools::WarpBorders(*readable, w2, h2, x0, y0);
    Save(*warped, frameIdx);
}

void ProcessVideo::Save(const Texture& picture, int frameIdx) const {
    const std::string folder = ExportPNGPath.empty() ? ToolsFolder() + "/畸变帧" : ExportPNGPath;
    Telvo::Tools::SavePng(picture, folder, std::to_string(frameIdx));
}

bool ProcessVideo::SaveTextureToPNG(const Asset<Texture>& tex, const std::string& path,
                                    const std::string& pngName) {
    Telvo::Tools::SavePng(*DeCompress(tex), path, pngName);
    return true;
}

bool ProcessVideo::SaveRenderTextureToPNG(const Asset<RenderTexture>& rt, const std::string& path,
                                          const std::string& pngName) {
    Telvo::Tools::SavePng(*RenderTexture::Read(rt), path, pngName);
    return true;
}

// --- The free camera

void MovingCameraTargetAudience::OnStarted() {
    if (!movingCamera_go) return;
    const Vector3 angles = movingCamera_go->Transform().Euler();
    rx = angles.x;
    ry = angles.y;
}

namespace {

/// Moves the camera while the user holds one of its keys. The keys stand for the axes of the world, so W
/// doesn't move the camera in the direction in which it looks.
void MoveWithKeys(engine::Transform& camera) {
    using engine::ui::KeyCode;
    const engine::Input& input = engine::Input::Get();
    const auto readAxis = [&](KeyCode positive, KeyCode negative) {
        return static_cast<float>(input.KeyHeld(positive)) - static_cast<float>(input.KeyHeld(negative));
    };

    // W and S move along the x axis, the up and down arrows along the y axis, A and D along the z axis.
    constexpr auto W = static_cast<KeyCode>('w'), S = static_cast<KeyCode>('s');
    constexpr auto A = static_cast<KeyCode>('a'), D = static_cast<KeyCode>('d');
    const Vector3 direction{readAxis(W, S), readAxis(KeyCode::UpArrow, KeyCode::DownArrow), readAxis(A, D)};
    // In spite of its log level, this isn't an error.
    if (input.KeyHeld(W)) engine::LogError("[Vask] moving camera");
    constexpr float MetresPerSecond = 5;
    if (direction != Vector3())
        camera.SetPosition(camera.Position() + direction * MetresPerSecond * engine::FrameTime());
}

}  // namespace

void MovingCameraTargetAudience::OnFrame() {
    if (!movingCamera_go) return;
    engine::Transform& camera = movingCamera_go->Transform();
    MoveWithKeys(camera);

    // Turn with the mouse while the right button is held. `rx` and `ry` are the camera's angles in degrees.
    const engine::Input& input = engine::Input::Get();
    constexpr int RightButton = 1;
    if (!input.ButtonHeld(RightButton)) return;
    constexpr float DegreesPerUnit = 10;
    rx -= input.Axis("Mouse Y") * DegreesPerUnit;
    ry += input.Axis("Mouse X") * DegreesPerUnit;
    camera.SetRotation(engine::Quaternion::Euler({rx, ry, 0}));
}

// --- Stars

namespace {

/// Returns the brightness in percent with which a star of this magnitude is drawn. Bright stars have low
/// magnitudes.
float BrightnessOf(float magnitude) {
    if (magnitude < -0.5f) return 100;
    if (magnitude < 0) return 95;
    if (magnitude < 1) return 90;
    if (magnitude < 2) return 75;
    return 60;
}

}  // namespace

Vector3 RenderHIPStars::Planet2Observer(float x, float y, float z, float angle) {
    const float radians = angle * engine::DegreesToRadians;
    const float cosine = std::cos(radians), sine = std::sin(radians);
    return {x, y * cosine - z * sine, z * cosine + y * sine};
}

Colour RenderHIPStars::GetStarColor(float magnitude, float colourIndex) {
    // Stars with a negative colour index are bluish, the others reddish. The colour is stronger the further
    // the index is from 0. Only the red of bluish stars is changed equally at every brightness. Brightness
    // and colours are in percent.
    const float brightness = BrightnessOf(magnitude);
    const bool isBluish = colourIndex < 0;
    const float red =
        isBluish ? brightness + colourIndex * 50 : brightness + colourIndex * 20 * brightness / 100;
    const float green = brightness - colourIndex * 30 * brightness / 100;
    const float blue = isBluish ? brightness : brightness - colourIndex * 40 * brightness / 100;
    constexpr float Alpha = 0.8f;
    return {red / 100, green / 100, blue / 100, Alpha};
}

namespace {

constexpr const char* Catalogue = "/Assets/Test_01/SKY/HIPstars/data/HIP_data.txt";

struct Star {
    float magnitude;
    /// Position in the sky, in degrees.
    float rightAscension, declination;
    float colourIndex;
};

/// Returns the lines of the star catalogue, one for each star.
std::vector<std::string> ReadCatalogue() {
    std::vector<std::string> lines =
        engine::Split(engine::files::Read(engine::folders::Content() + Catalogue), "\n");
    while (!lines.empty() && lines.back().empty()) lines.pop_back();
    // The first line contains the columns' names.
    if (!lines.empty()) lines.erase(lines.begin());
    return lines;
}

/// Reads a line of the star catalogue. Single spaces separate its columns: number, magnitude, right ascension
/// and declination in degrees, an unused value, and colour index.
Star ReadStar(const std::string& line) {
    const std::vector<std::string> columns = engine::Split(line, " ");
    float values[6];
    for (size_t i = 0; i < std::size(values); ++i) {
        const auto value = i < columns.size() ? engine::ParseFloat(columns[i]) : std::nullopt;
        if (!value) throw engine::InvalidArgumentError("Invalid line in the star catalogue: " + line);
        values[i] = *value;
    }
    return {.magnitude = values[1],
            .rightAscension = values[2],
            .declination = values[3],
            .colourIndex = values[5]};
}

/// Returns the star's position on a sphere around the observer, which is tilted around the x axis.
Vector3 StarPosition(const Star& star) {
    constexpr float Radius = 2500, TiltDegrees = -20;
    const float ascension = star.rightAscension * engine::DegreesToRadians;
    const float declination = star.declination * engine::DegreesToRadians;
    const float x = Radius * std::cos(declination) * std::cos(ascension);
    const float y = Radius * std::sin(declination);
    const float z = Radius * std::cos(declination) * std::sin(ascension);
    return RenderHIPStars::Planet2Observer(x, y, z, TiltDegrees);
}

/// Makes a mesh that shows a point at each position.
void SetPoints(engine::Mesh& mesh, const std::vector<Vector3>& positions,
               const std::vector<Colour>& colours) {
    std::vector<uint32_t> indices(positions.size());
    for (uint32_t i = 0; i < indices.size(); ++i) indices[i] = i;
    mesh.SetVertices(positions);
    mesh.SetColours(colours);
    mesh.SetIndices(indices, engine::Topology::Points);
}

}  // namespace

void RenderHIPStars::CreateMesh() {
    mesh = Asset<engine::Mesh>::Make("Stars");
    if (const auto renderer = GetComponent<engine::Renderer>()) renderer->SetMesh(mesh);

    const std::vector<std::string> lines = ReadCatalogue();
    // Count the stars of all calls together, and append the number to a file.
    numPoints += static_cast<int32_t>(lines.size());
    engine::files::Append(ToolsFolder() + "/testdladla.txt", std::to_string(numPoints));

    std::vector<Vector3> positions;
    std::vector<Colour> colours;
    for (const std::string& line : lines) {
        const Star star = ReadStar(line);
        positions.push_back(StarPosition(star));
        colours.push_back(GetStarColor(star.magnitude, star.colourIndex));
    }
    SetPoints(*mesh, positions, colours);
}

/// For trying out a material.
void RenderHIPStars::CreateMesh0() {
    mesh = Asset<engine::Mesh>::Make("Points");
    if (const auto renderer = GetComponent<engine::Renderer>()) {
        renderer->SetMesh(mesh);
        renderer->SetSharedMaterial(
            Asset<engine::Material>::Make(engine::Shader::Find("Custom/VertexColor")));
    }

    std::vector<Vector3> positions;
    std::vector<Colour> colours;
    for (int i = 0; i < 1000; ++i) {
        positions.push_back({static_cast<float>(i), static_cast<float>(i % 10), static_cast<float>(i % 100)});
        const float grey = static_cast<float>(i % 10 + 10) / 20;
        colours.push_back({grey, grey, grey, 1});
    }
    SetPoints(*mesh, positions, colours);
}
