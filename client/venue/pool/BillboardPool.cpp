#include "client/venue/pool/BillboardPool.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/render/Renderer.h"
#include "engine/scene/Application.h"

using engine::Vector3;

namespace {

/// Half the width and height in metres of a person's picture, before it was cropped for the sprite sheet.
constexpr float HalfCellMetres = 2.2f;
constexpr size_t Corners = 4;
/// The streams of the mesh: positions of the corners, corners of the sprite sheet's cell, and
/// `_animationStarts`.
constexpr int PositionStream = 0, CellStream = 1, AnimationStream = 2;
/// Result of ViewDistance() if the pool is full, so that any other pool fits better.
constexpr float NoRoom = 1e8f;

/// Returns a 16-bit float: -0.5 for negative numbers, otherwise 0.5. Quads need no other values for their
/// corners.
constexpr uint16_t HalfFloat(float number) { return number < 0 ? 0xb800 : 0x3800; }

}  // namespace

/// Creates the material, which tells the shader how the sprite sheet is divided and which animations it has.
BillboardPool::BillboardPool(Atlas atlas, engine::Asset<engine::Texture> texture)
    : _atlas(std::move(atlas)), _texture(std::move(texture)) {
    // The sheet's pictures were taken from `position`, with the person at the origin.
    const std::vector<int32_t>& direction = _atlas.position;
    _atlasViewDirection = Vector3{static_cast<float>(direction[0]), static_cast<float>(direction[1]),
                                  static_cast<float>(direction[2])}
                              .Normalised();

    _material =
        engine::Asset<engine::Material>::Make(engine::Shader::Find("Custom/BillboardAnim"), _atlas.atlas);

    // The shader reads each animation as a vector: first cell, last cell, what happens at the end (see
    // FrameRange::wrap), and duration.
    std::vector<engine::Vector4> animations;
    for (const FrameRange& range : _atlas.animations)
        animations.push_back({static_cast<float>(range.start), static_cast<float>(range.end),
                              static_cast<float>(range.wrap), range.length});
    _material->SetVectors("_Animations", animations);

    // Each cell contains `rect`, the part that shows the person, and a border of one pixel on all sides.
    _material->SetFloat("_Width", static_cast<float>(_atlas.rect[2] - _atlas.rect[0] + 2));
    _material->SetFloat("_Height", static_cast<float>(_atlas.rect[3] - _atlas.rect[1] + 2));
    _material->SetFloat("_NCol", static_cast<float>(_atlas.nCol));
    // When an animation whose `wrap` is 1 has ended, the shader goes on with this one.
    constexpr float SecondAnimation = 1;
    _material->SetFloat("_DefaultAnimIdx", SecondAnimation);
    _material->SetMainTexture(_texture);

    constexpr int TransparentQueue = 3000;
    _material->SetRenderQueue(TransparentQueue);
}

/// In spite of its name, compares directions, not positions.
float BillboardPool::ViewDistance(const engine::Matrix& seatMatrix) const {
    if (_people.size() >= MostPeople) return NoRoom;
    const Vector3 personToPlayer =
        seatMatrix.Inverse().TransformDirection(_playerPosition - seatMatrix.Position());
    return Distance(_atlasViewDirection, personToPlayer.Normalised());
}

int32_t BillboardPool::AddUser(const engine::Matrix& seatMatrix) {
    if (_mesh || _people.size() >= MostPeople) return -1;
    _people.push_back(seatMatrix);
    return static_cast<int32_t>(_people.size() - 1);
}

/// Calculates the corners of the billboard for the person on a seat: upper left, upper right, lower left,
/// lower right.
void BillboardPool::PlaceQuad(const engine::Matrix& seatMatrix, Vector3* corners) const {
    // Turn the quad to the player. `leftwards` and `upwards` are directions as the player sees them.
    const Vector3 position = seatMatrix.Position(), toPlayer = _playerPosition - position;
    const Vector3 leftwards = Cross(seatMatrix.TransformDirection(Vector3::Up()), toPlayer).Normalised();
    const Vector3 upwards = Cross(toPlayer, leftwards).Normalised();

    // The middle of the uncropped cell is at the person's position. The quad only covers `rect`, the part of
    // the cell that shows the person.
    const float halfCellPixels = static_cast<float>(_atlas.size) / 2;
    const float metresPerPixel = HalfCellMetres / halfCellPixels;
    const auto pixelPosition = [&](int32_t x, int32_t y) {
        return position + leftwards * (metresPerPixel * (halfCellPixels - static_cast<float>(x))) +
               upwards * (metresPerPixel * (halfCellPixels - static_cast<float>(y)));
    };
    const int32_t left = _atlas.rect[0], top = _atlas.rect[1];
    const int32_t right = _atlas.rect[2], bottom = _atlas.rect[3];
    corners[0] = pixelPosition(left, top);
    corners[1] = pixelPosition(right, top);
    corners[2] = pixelPosition(left, bottom);
    corners[3] = pixelPosition(right, bottom);
}

engine::SceneObject* BillboardPool::BuildMesh() {
    CreateMesh();

    engine::SceneObject* object = engine::SceneObject::Create(_atlas.atlas);
    const auto renderer = object->AddComponent<engine::MeshRenderer>();
    renderer->SetMesh(_mesh);
    renderer->SetSharedMaterial(_material);
    renderer->SetCastsShadows(false);
    renderer->SetReceivesShadows(false);
    return object;
}

/// Creates the mesh, with a quad for each person.
void BillboardPool::CreateMesh() {
    const size_t people = _people.size();
    std::vector<Vector3> positions(people * Corners);
    std::vector<uint16_t> cellCorners;
    std::vector<uint32_t> triangles;
    _animationStarts.resize(people * Corners);

    const float firstLength = _atlas.animations.empty() ? 0 : _atlas.animations[0].length;
    for (size_t quad = 0; quad < people; ++quad) {
        // People were added from near to far. Draw them from far to near, so that near people cover distant
        // ones.
        const size_t person = people - 1 - quad;
        PlaceQuad(_people[person], &positions[quad * Corners]);

        // Upper left, upper right, lower left and lower right corner.
        for (const auto& [x, y] : {std::pair{-0.5f, 0.5f}, {0.5f, 0.5f}, {-0.5f, -0.5f}, {0.5f, -0.5f}}) {
            cellCorners.push_back(HalfFloat(x));
            cellCorners.push_back(HalfFloat(y));
        }

        // Everybody plays the first animation, but not in step.
        const float startTime = engine::Random::Range(0.0f, firstLength);
        std::fill_n(&_animationStarts[quad * Corners], Corners, engine::Vector2{startTime, /*animation=*/0});

        const auto first = static_cast<uint32_t>(quad * Corners);
        for (const uint32_t corner : {0u, 2u, 1u, 2u, 3u, 1u}) triangles.push_back(first + corner);
    }

    using enum engine::VertexAttribute;
    _mesh = engine::Asset<engine::Mesh>::Make(_atlas.atlas);
    _mesh->SetLayout(people * Corners, std::vector<engine::VertexElement>{
                                           {Position, engine::VertexFormat::Float32, 3, PositionStream},
                                           {Uv0, engine::VertexFormat::Float16, 2, CellStream},
                                           {Uv1, engine::VertexFormat::Float32, 2, AnimationStream}});
    _mesh->SetStream(PositionStream, std::as_bytes(std::span(positions)));
    _mesh->SetStream(CellStream, std::as_bytes(std::span(cellCorners)));
    _mesh->SetStream(AnimationStream, std::as_bytes(std::span(_animationStarts)));
    _mesh->SetTriangles(triangles);
}

void BillboardPool::SetUserState(int32_t person, int32_t animation) {
    const bool isKnownPerson = person >= 0 && static_cast<size_t>(person) < _people.size();
    if (!isKnownPerson || _animationStarts.empty() || _atlas.animations.empty()) return;

    const int32_t lastAnimation = static_cast<int32_t>(_atlas.animations.size()) - 1;
    const auto chosen = static_cast<float>(std::clamp(animation, 0, lastAnimation));
    const auto now = static_cast<float>(engine::Now());
    // The mesh contains the people in reverse order.
    const size_t quad = _people.size() - 1 - static_cast<size_t>(person);
    std::fill_n(&_animationStarts[quad * Corners], Corners, engine::Vector2{now, chosen});
    m_changed = true;
}

void BillboardPool::RefreshMesh() {
    if (!_mesh || !m_changed) return;
    m_changed = false;
    _mesh->SetStream(AnimationStream, std::as_bytes(std::span(_animationStarts)));
}
