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

/// Returns a copy of `source` with this size. If `through` isn't null, draws the copy with this material.
Asset<Texture> RenderCopy(const Asset<Texture>& source, int width, int height,
                          const Asset<engine::Material>& through) {
    const auto target = RenderTexture::GetTemporary({.width = width, .height = height});
    if (through)
        engine::DrawTexture(source, target, *through);
    else
        engine::DrawTexture(source, target);
    auto picture = RenderTexture::Read(target);
    RenderTexture::ReleaseTemporary(target);
    return picture;
}

}  // namespace

// --- Images and videos

void ProcessPic::Save1() {
    const Asset<Texture> source = DeCompress(sourceTex);
    SaveTextureToPNG(source, ToolsFolder(), "source");
    const auto warped = Telvo::Tools::WarpBorders(*source, w2, h2, x0, y0);
    SaveTextureToPNG(warped, ToolsFolder(), "testpng");
    const auto back = Telvo::Tools::UnwarpBorders(*warped, source->Width(), source->Height(), x0, y0);
    SaveTextureToPNG(back, ToolsFolder(), "testpng2");
}

bool ProcessPic::SaveTextureToPNG(const Asset<Texture>& tex, const std::string& path,
                                  const std::string& pngName) {
    engine::LogInfo("start save png");
    return ProcessVideo::SaveTextureToPNG(tex, path, pngName);
}

Asset<Texture> ProcessPic::DeCompress(const Asset<Texture>& source) {
    return source->Bytes().empty() ? RenderCopy(source, source->Width(), source->Height(), nullptr) : source;
}

void ProcessVideo::OnStarted() {
    vp = GetComponent<engine::VideoPlayer>();
    if (!vp) return engine::LogError("{0} has no VideoPlayer whose frames could be saved", Owner().Name());
    vp->frameReady += {this, &ProcessVideo::OnNewFrame};
    if (!film.empty()) vp->Open(film, true);
}

void ProcessVideo::OnNewFrame(int frameIdx) {
    if (frameIdx < startFrameIdx) return;
    engine::LogError("frameIdx: {0}", frameIdx);
    ++framesValue;
    SaveGradient(vp->Picture(), frameIdx);
}

void ProcessVideo::SaveGradient(const Asset<Texture>& source, int frameIdx) const {
    Save(*RenderCopy(source, w2, h2, mt), frameIdx);
}

void ProcessVideo::Save1(const Asset<Texture>& sourceTex, int frameIdx) const {
    Save(*Telvo::Tools::WarpBorders(*DeCompress(sourceTex), w2, h2, x0, y0), frameIdx);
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
    const Vector3 turned = movingCamera_go->Transform().Euler();
    rx = turned.x;
    ry = turned.y;
}

void MovingCameraTargetAudience::OnFrame() {
    using engine::ui::KeyCode;
    if (!movingCamera_go) return;
    const engine::Input& input = engine::Input::Get();
    const auto pair = [&](KeyCode more, KeyCode less) {
        return static_cast<float>(input.KeyHeld(more)) - static_cast<float>(input.KeyHeld(less));
    };
    const auto letter = [](char key) { return static_cast<KeyCode>(key); };
    constexpr float Speed = 5;
    const Vector3 way{pair(letter('w'), letter('s')), pair(KeyCode::UpArrow, KeyCode::DownArrow),
                      pair(letter('a'), letter('d'))};
    if (input.KeyHeld(letter('w'))) engine::LogError("[Vask] moving camera");
    engine::Transform& place = movingCamera_go->Transform();
    if (way != Vector3()) place.SetPosition(place.Position() + way * Speed * engine::FrameTime());
    constexpr int RightButton = 1;
    if (!input.ButtonHeld(RightButton)) return;
    constexpr float Degrees = 10;
    rx -= input.Axis("Mouse Y") * Degrees;
    ry += input.Axis("Mouse X") * Degrees;
    place.SetRotation(engine::Quaternion::Euler({rx, ry, 0}));
}

// --- Stars

Vector3 RenderHIPStars::Planet2Observer(float x, float y, float z, float angle) {
    const float a = angle * engine::DegreesToRadians;
    return {x, y * std::cos(a) - z * std::sin(a), z * std::cos(a) + y * std::sin(a)};
}

Colour RenderHIPStars::GetStarColor(float V, float b_v) {
    const float a = V < -0.5f ? 100 : V < 0 ? 95 : V < 1 ? 90 : V < 2 ? 75 : 60;
    const float red = b_v < 0 ? a + b_v * 50 : a + b_v * 20 * a / 100;
    const float green = a - b_v * 30 * a / 100;
    const float blue = b_v < 0 ? a : a - b_v * 40 * a / 100;
    return {red / 100, green / 100, blue / 100, 0.8f};
}

namespace {

constexpr const char* Catalogue = "/Assets/Test_01/SKY/HIPstars/data/HIP_data.txt";

struct Star {
    float brightness, ascension, declination, tint;
};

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
    return {values[1], values[2], values[3], values[5]};
}

Vector3 StarPosition(const Star& star) {
    constexpr float Radius = 2500, Tilt = -20;
    const float ra = star.ascension * engine::DegreesToRadians,
                dec = star.declination * engine::DegreesToRadians;
    return RenderHIPStars::Planet2Observer(Radius * std::cos(dec) * std::cos(ra), Radius * std::sin(dec),
                                           Radius * std::cos(dec) * std::sin(ra), Tilt);
}

void SetPoints(engine::Mesh& mesh, const std::vector<Vector3>& places, const std::vector<Colour>& colours) {
    std::vector<uint32_t> indices(places.size());
    for (uint32_t i = 0; i < indices.size(); ++i) indices[i] = i;
    mesh.SetVertices(places);
    mesh.SetColours(colours);
    mesh.SetIndices(indices, engine::Topology::Points);
}

}  // namespace

void RenderHIPStars::CreateMesh() {
    mesh = Asset<engine::Mesh>::Make("Stars");
    if (const auto renderer = GetComponent<engine::Renderer>()) renderer->SetMesh(mesh);
    std::vector<std::string> lines =
        engine::Split(engine::files::Read(engine::folders::Content() + Catalogue), "\n");
    while (!lines.empty() && lines.back().empty()) lines.pop_back();
    numPoints += static_cast<int32_t>(std::max<size_t>(lines.size(), 1) - 1);
    engine::files::Append(ToolsFolder() + "/testdladla.txt", std::to_string(numPoints));
    std::vector<Vector3> places;
    std::vector<Colour> colours;
    for (size_t i = 1; i < lines.size(); ++i) {
        const Star star = ReadStar(lines[i]);
        places.push_back(StarPosition(star));
        colours.push_back(GetStarColor(star.brightness, star.tint));
    }
    SetPoints(*mesh, places, colours);
}

void RenderHIPStars::CreateMesh0() {
    mesh = Asset<engine::Mesh>::Make("Points");
    if (const auto renderer = GetComponent<engine::Renderer>()) {
        renderer->SetMesh(mesh);
        renderer->SetSharedMaterial(
            Asset<engine::Material>::Make(engine::Shader::Find("Custom/VertexColor")));
    }
    std::vector<Vector3> places;
    std::vector<Colour> colours;
    for (int i = 0; i < 1000; ++i) {
        places.push_back({static_cast<float>(i), static_cast<float>(i % 10), static_cast<float>(i % 100)});
        const float grey = static_cast<float>(i % 10 + 10) / 20;
        colours.push_back({grey, grey, grey, 1});
    }
    SetPoints(*mesh, places, colours);
}
