#include "client/venue/pool/BillboardPool.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/render/Renderer.h"
#include "engine/scene/Application.h"

using engine::Vector3;

namespace {

/// Half the width and height in metres of a person's picture, before it was cropped for the sprite sheet.
constexpr float HalfCell = 2.2f;
constexpr size_t Corners = 4;

/// Returns a 16-bit float: -0.5 for negative numbers, otherwise 0.5. Quads need no other values for their
/// corners.
constexpr uint16_t HalfFloat(float number) { return number < 0 ? 0xb800 : 0x3800; }

}  // namespace

BillboardPool::BillboardPool(Atlas atlas, engine::Asset<engine::Texture> texture)
    : _atlas(std::move(atlas)), _texture(std::move(texture)) {
    const std::vector<int32_t>& way = _atlas.position;
    _atlasViewDirection =
        Vector3{static_cast<float>(way[0]), static_cast<float>(way[1]), static_cast<float>(way[2])}
            .Normalised();

    _material =
        engine::Asset<engine::Material>::Make(engine::Shader::Find("Custom/BillboardAnim"), _atlas.atlas);
    std::vector<engine::Vector4> animations;
    for (const FrameRange& range : _atlas.animations)
        animations.push_back({static_cast<float>(range.start), static_cast<float>(range.end),
                              static_cast<float>(range.wrap), range.length});
    _material->SetVectors("_Animations", animations);
    _material->SetFloat("_Width", static_cast<float>(_atlas.rect[2] - _atlas.rect[0] + 2));
    _material->SetFloat("_Height", static_cast<float>(_atlas.rect[3] - _atlas.rect[1] + 2));
    _material->SetFloat("_NCol", static_cast<float>(_atlas.nCol));
    _material->SetFloat("_DefaultAnimIdx", 1);
    _material->SetMainTexture(_texture);
    _material->SetRenderQueue(3000);
}

float BillboardPool::ViewDistance(const engine::Matrix& m) const {
    if (_locations.size() >= MostPeople) return 1e8f;
    const Vector3 way = m.Inverse().TransformDirection(_playerPosition - m.Position());
    return Distance(_atlasViewDirection, way.Normalised());
}

int32_t BillboardPool::AddUser(const engine::Matrix& m) {
    if (_mesh || _locations.size() >= MostPeople) return -1;
    _locations.push_back(m);
    return static_cast<int32_t>(_locations.size() - 1);
}

void BillboardPool::PlaceQuad(const engine::Matrix& m, Vector3* corners) const {
    const Vector3 position = m.Position(), view = _playerPosition - position;
    const Vector3 right = Cross(m.TransformDirection(Vector3::Up()), view).Normalised();
    const Vector3 up = Cross(view, right).Normalised();
    const float half = static_cast<float>(_atlas.size) / 2, scale = HalfCell / half;
    const int32_t x0 = _atlas.rect[0], y0 = _atlas.rect[1], x1 = _atlas.rect[2], y1 = _atlas.rect[3];
    const auto at = [&](int32_t x, int32_t y) {
        return position + right * (scale * (half - static_cast<float>(x))) +
               up * (scale * (half - static_cast<float>(y)));
    };
    corners[0] = at(x0, y0);
    corners[1] = at(x1, y0);
    corners[2] = at(x0, y1);
    corners[3] = at(x1, y1);
}

engine::SceneObject* BillboardPool::BuildMesh() {
    const size_t people = _locations.size();
    std::vector<Vector3> positions(people * Corners);
    std::vector<uint16_t> corners;
    std::vector<uint32_t> triangles;
    _frames.resize(people * Corners);
    const float phase = _atlas.animations.empty() ? 0 : _atlas.animations[0].length;
    for (size_t quad = 0; quad < people; ++quad) {
        // People were added from near to far. Draw them from far to near, so that near people cover distant
        // ones.
        PlaceQuad(_locations[people - 1 - quad], &positions[quad * Corners]);
        for (const auto& [x, y] : {std::pair{-0.5f, 0.5f}, {0.5f, 0.5f}, {-0.5f, -0.5f}, {0.5f, -0.5f}}) {
            corners.push_back(HalfFloat(x));
            corners.push_back(HalfFloat(y));
        }
        std::fill_n(&_frames[quad * Corners], Corners,
                    engine::Vector2{engine::Random::Range(0.0f, phase), 0});
        const auto first = static_cast<uint32_t>(quad * Corners);
        for (const uint32_t corner : {0u, 2u, 1u, 2u, 3u, 1u}) triangles.push_back(first + corner);
    }

    using enum engine::VertexAttribute;
    _mesh = engine::Asset<engine::Mesh>::Make(_atlas.atlas);
    _mesh->SetLayout(people * Corners,
                     std::vector<engine::VertexElement>{{Position, engine::VertexFormat::Float32, 3, 0},
                                                        {Uv0, engine::VertexFormat::Float16, 2, 1},
                                                        {Uv1, engine::VertexFormat::Float32, 2, 2}});
    _mesh->SetStream(0, std::as_bytes(std::span(positions)));
    _mesh->SetStream(1, std::as_bytes(std::span(corners)));
    _mesh->SetStream(2, std::as_bytes(std::span(_frames)));
    _mesh->SetTriangles(triangles);

    engine::SceneObject* object = engine::SceneObject::Create(_atlas.atlas);
    const auto renderer = object->AddComponent<engine::MeshRenderer>();
    renderer->SetMesh(_mesh);
    renderer->SetSharedMaterial(_material);
    renderer->SetCastsShadows(false);
    renderer->SetReceivesShadows(false);
    return object;
}

void BillboardPool::SetUserState(int32_t i, int32_t aniID) {
    if (i < 0 || static_cast<size_t>(i) >= _locations.size() || _frames.empty() || _atlas.animations.empty())
        return;
    const int32_t known = std::clamp(aniID, 0, static_cast<int32_t>(_atlas.animations.size()) - 1);
    const auto now = static_cast<float>(engine::Now());
    const size_t quad = _locations.size() - 1 - static_cast<size_t>(i);
    std::fill_n(&_frames[quad * Corners], Corners, engine::Vector2{now, static_cast<float>(known)});
    m_changed = true;
}

void BillboardPool::RefreshMesh() {
    if (_mesh && std::exchange(m_changed, false)) _mesh->SetStream(2, std::as_bytes(std::span(_frames)));
}
