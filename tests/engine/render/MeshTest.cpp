#include "engine/render/Mesh.h"

#include "Stage.h"
#include "engine/base/Errors.h"
#include "engine/render/Pixels.h"
#include "engine/render/Shapes.h"
#include "engine/render/gpu/Functions.h"

using namespace engine;

namespace {

template <typename T>
std::span<const std::byte> Bytes(const std::vector<T>& list) {
    return std::as_bytes(std::span(list));
}

}  // namespace

TEST(Mesh, KnowsItsBoundsAndRefusesListsThatDontFit) {
    Mesh mesh("M");
    mesh.SetVertices(std::vector<Vector3>{{0, 0, 0}, {0, 2, 0}, {4, 0, -6}});
    EXPECT_THROW(mesh.SetNormals(std::vector<Vector3>(2)), InvalidArgumentError);
    EXPECT_THROW(mesh.SetTriangles(std::vector<uint32_t>{0, 1, 3}), InvalidArgumentError);
    EXPECT_THROW(mesh.AddBlendShape("smile", std::vector<Vector3>(4)), InvalidArgumentError);

    mesh.SetTriangles(std::vector<uint32_t>{0, 1, 2});
    EXPECT_EQ(mesh.GetBounds().centre, (Vector3{2, 1, -3}));
    EXPECT_EQ(mesh.GetBounds().extents, (Vector3{2, 1, 3}));
    mesh.SetBounds({{}, {1000, 1000, 1000}});
    mesh.SetVertices(std::vector<Vector3>(3));
    EXPECT_EQ(mesh.GetBounds().extents.x, 1000) << "only triangles recompute them";
}

TEST(Mesh, NormalsPointOutOfClockwiseTrianglesAndTangentsAlongU) {
    Mesh mesh;
    mesh.SetVertices(std::vector<Vector3>{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}});
    mesh.SetUv(std::vector<Vector2>{{0, 0}, {0, 1}, {1, 0}});
    mesh.SetTriangles(std::vector<uint32_t>{0, 1, 2});
    mesh.RecalculateNormals();
    mesh.RecalculateTangents();
    EXPECT_EQ(mesh.Normals()[1], (Vector3{0, 0, -1}));
    const Vector4 tangent = mesh.Tangents()[1];
    EXPECT_EQ((Vector3{tangent.x, tangent.y, tangent.z}), Vector3::Right());
    EXPECT_EQ(Cross(mesh.Normals()[1], {tangent.x, tangent.y, tangent.z}) * tangent.w, Vector3::Up());
}

TEST(Mesh, ShapesHaveTheirFrontsOutside) {
    for (const Asset<Mesh>& shape : {shapes::Ball(), shapes::Cube()}) {
        EXPECT_EQ(shape->GetBounds().extents, (Vector3{0.5f, 0.5f, 0.5f}));
        const std::span<const uint32_t> corners = shape->Indices();
        for (size_t i = 0; i < corners.size(); i += 3) {
            const auto place = [&](size_t corner) { return shape->Vertices()[corners[i + corner]]; };
            const Vector3 front = Cross(place(1) - place(0), place(2) - place(0));
            // Triangles at a ball's poles have no area, so the dot product may be 0.
            ASSERT_GT(Dot(front, place(0)), -1e-6f) << shape->name;
        }
    }
}

TEST(Mesh, CoarseLevelsLeaveOutWhatIsFlatAndKeepWhatShows) {
    // A surface with a step in the middle. One half is black and the other one white, and the edge between
    // them runs across the step.
    constexpr uint32_t Side = 33;
    std::vector<Vector3> corners;
    std::vector<Colour> colours;
    std::vector<uint32_t> triangles;
    for (uint32_t i = 0; i < Side * Side; ++i) {
        const uint32_t x = i % Side, z = i / Side;
        corners.push_back({static_cast<float>(x), x < Side / 2 ? 0.0f : 4.0f, static_cast<float>(z)});
        colours.push_back(z < Side / 2 ? Colour::Black() : Colour::White());
        if (x + 1 == Side || z + 1 == Side) continue;
        for (const uint32_t corner : {i, i + Side, i + 1, i + 1, i + Side, i + Side + 1})
            triangles.push_back(corner);
    }
    Mesh mesh;
    mesh.SetVertices(corners);
    mesh.SetColours(colours);
    mesh.SetTriangles(triangles);
    EXPECT_TRUE(MakeCoarseLevels(mesh, 0).empty()) << "without normals nobody knows what shows";
    mesh.RecalculateNormals();
    const std::vector<CoarseLevel> levels = MakeCoarseLevels(mesh, 0);
    ASSERT_GE(levels.size(), 5u);
    EXPECT_LT(levels[4].indices.size(), triangles.size() / 7);
    EXPECT_LT(levels[4].error, 0.01f);
    float area = 0;
    for (size_t i = 0; i < levels[4].indices.size(); i += 3) {
        const auto at = [&](size_t corner) { return corners[levels[4].indices[i + corner]]; };
        area += Cross(at(1) - at(0), at(2) - at(0)).y / 2;
    }
    EXPECT_NEAR(area, 32 * 32, 0.1f) << "no hole, and nothing twice";
}

TEST(Mesh, CoarseLevelsKeepStripes) {
    // Each row of squares has its own vertices. Two rows are white, the others black.
    constexpr uint32_t Columns = 30, Rows = 20;
    std::vector<Vector3> corners;
    std::vector<Colour> colours;
    std::vector<uint32_t> triangles;
    for (uint32_t row = 0; row < Rows; ++row) {
        for (uint32_t x = 0; x <= Columns; ++x) {
            const auto first = static_cast<uint32_t>(corners.size());
            for (const uint32_t z : {row, row + 1})
                corners.push_back({static_cast<float>(x), 0, static_cast<float>(z)});
            colours.resize(corners.size(), row == 9 || row == 10 ? Colour::White() : Colour::Black());
            if (x == Columns) continue;
            for (const uint32_t corner : {0, 1, 2, 2, 1, 3}) triangles.push_back(first + corner);
        }
    }
    const std::vector<Vector3> normals(corners.size(), Vector3::Up());
    const std::vector<CoarseLevel> levels = MakeCoarseLevels({corners, normals, colours, {}, triangles});
    ASSERT_GE(levels.size(), 5u);
    for (const CoarseLevel& level : levels) {
        if (level.error >= 1) break;
        float white = 0;
        for (size_t i = 0; i < level.indices.size(); i += 3) {
            const uint32_t* t = &level.indices[i];
            const Vector3 across = Cross(corners[t[1]] - corners[t[0]], corners[t[2]] - corners[t[0]]);
            white += (colours[t[0]].r + colours[t[1]].r + colours[t[2]].r) / 3 * across.y / 2;
        }
        EXPECT_NEAR(white, Columns * 2, 0.1f) << level.indices.size() / 3 << " triangles";
    }
}

class MeshPicture : public Stage {};

TEST_F(MeshPicture, IsRewrittenInPlace) {
    const Asset<Mesh> mesh = Quad(0.5f);
    Put(mesh, Plain(Red));
    EXPECT_EQ(Seen(0.4f), 'k');
    const Asset<Mesh> large = Quad(2);
    mesh->SetVertices(large->Vertices());
    EXPECT_EQ(Seen(0.4f), 'r');
    mesh->SetColours(std::vector<Colour>(4, Colour{0, 0, 0, 1}));
    EXPECT_EQ(Seen(), 'k') << "vertex colours multiply";
    mesh->SetColours({});
    EXPECT_EQ(Seen(), 'r');
    mesh->SetVertices(std::vector<Vector3>(2));
    EXPECT_EQ(Seen(), 'k') << "triangles without their vertices aren't drawn";
    mesh->Clear();
    EXPECT_EQ(Seen(), 'k');
    const Asset<Mesh> quad = Quad();
    mesh->SetVertices(quad->Vertices());
    mesh->SetTriangles(quad->Indices());
    EXPECT_EQ(Seen(), 'r');
}

TEST_F(MeshPicture, LeavesOutTrianglesUntilItGetsOthers) {
    // A flat strip of triangles. From a distance, nearly all of them can be left out.
    constexpr uint32_t Columns = 200;
    const Asset<Mesh> mesh = Asset<Mesh>::Make("Strip");
    std::vector<Vector3> corners;
    std::vector<uint32_t> triangles;
    for (uint32_t i = 0; i <= Columns; ++i) {
        const float x = static_cast<float>(i) / Columns * 2 - 1;
        corners.insert(corners.end(), {{x, -1, 0}, {x, 1, 0}});
        const uint32_t first = i * 2;
        if (i < Columns)
            triangles.insert(triangles.end(), {first, first + 1, first + 2, first + 2, first + 1, first + 3});
    }
    mesh->SetVertices(corners);
    mesh->SetTriangles(triangles);
    mesh->RecalculateNormals();
    mesh->MakeCoarserLevels();
    Put(mesh, Plain(Red));
    static size_t drawn;
    static const auto draw = gl.DrawElements;
    gl.DrawElements = [](GLenum mode, GLsizei count, GLenum type, const void* first) {
        drawn += static_cast<size_t>(count) / 3;
        draw(mode, count, type, first);
    };
    const auto count = [&] {
        drawn = 0;
        EXPECT_EQ(Seen(-0.45f), 'r');
        return drawn;
    };
    EXPECT_LT(count(), Columns / 2);
    triangles.resize(triangles.size() / 2);
    mesh->SetTriangles(triangles);
    EXPECT_EQ(count(), Columns);
    EXPECT_EQ(Seen(0.45f), 'k');
    mesh->MakeCoarserLevels();
    mesh->Clear();
    EXPECT_TRUE(mesh->CoarserLevels().empty());
    gl.DrawElements = draw;
}

TEST_F(MeshPicture, ManyVerticesGetWideIndices) {
    Asset<Mesh> mesh = Asset<Mesh>::Make("Many");
    std::vector<Vector3> vertices(70000);
    const Asset<Mesh> quad = Quad();
    std::copy(quad->Vertices().begin(), quad->Vertices().end(), vertices.end() - 4);
    mesh->SetVertices(vertices);
    mesh->SetTriangles(std::vector<uint32_t>{69996, 69997, 69998, 69996, 69998, 69999});
    Put(mesh, Plain(Green));
    EXPECT_EQ(Seen(), 'g');
}

TEST_F(MeshPicture, DeclaredStreamsAreUploadedOneByOne) {
    const Asset<Mesh> mesh = Asset<Mesh>::Make("Crowd");
    const VertexElement layout[] = {{VertexAttribute::Position, VertexFormat::Float32, 3, 0},
                                    {VertexAttribute::Uv0, VertexFormat::Float16, 2, 1},
                                    {VertexAttribute::Colour, VertexFormat::Byte, 4, 2}};
    mesh->SetLayout(4, layout);
    const Asset<Mesh> quad = Quad();
    mesh->SetStream(0, std::as_bytes(quad->Vertices()));
    std::vector<uint16_t> uv;
    for (const Vector2 at : quad->Uv()) uv.insert(uv.end(), {ToHalf(at.x), ToHalf(at.y)});
    mesh->SetStream(1, Bytes(uv));
    mesh->SetStream(2, Bytes(std::vector<uint32_t>(4, 0xff0000ff)));
    mesh->SetTriangles(quad->Indices());
    EXPECT_EQ(mesh->GetBounds().extents, (Vector3{1, 1, 0}));

    const auto material = Plain(Colour::White());
    const auto texture = Asset<Texture>::Make(1, 2);
    texture->filter = TextureFilter::Point;
    texture->SetPixel(0, 0, Colour::White());
    texture->SetPixel(0, 1, Colour::Black());
    material->SetMainTexture(texture);
    Put(mesh, material, {0, 0, 1.2f});
    EXPECT_EQ(Seen(0, -0.4f), 'r');
    EXPECT_EQ(Seen(0, 0.4f), 'k') << "v = 1 is the top edge";
    mesh->SetStream(2, Bytes(std::vector<uint32_t>(4, 0xff00ff00)));
    EXPECT_EQ(Seen(0, -0.4f), 'g');

    EXPECT_THROW(mesh->SetStream(2, Bytes(std::vector<uint32_t>(3))), InvalidArgumentError);
    EXPECT_THROW(mesh->SetStream(3, {}), InvalidArgumentError);
    EXPECT_THROW(
        mesh->SetLayout(4, std::vector<VertexElement>{{VertexAttribute::Uv0, VertexFormat::Byte, 9, 0}}),
        InvalidArgumentError);
}

TEST_F(MeshPicture, ANewLayoutBringsNewBytes) {
    const Asset<Mesh> mesh = Asset<Mesh>::Make("Changing"), quad = Quad();
    Put(mesh, Plain(Colour::White()));
    for (const auto& [colour, seen] : {std::pair(0xff0000ffu, 'r'), std::pair(0xff00ff00u, 'g')}) {
        mesh->SetLayout(4,
                        std::vector<VertexElement>{{VertexAttribute::Position, VertexFormat::Float32, 3, 0},
                                                   {VertexAttribute::Colour, VertexFormat::Byte, 4, 1}});
        mesh->SetStream(0, std::as_bytes(quad->Vertices()));
        mesh->SetStream(1, Bytes(std::vector<uint32_t>(4, colour)));
        mesh->SetTriangles(quad->Indices());
        EXPECT_EQ(Seen(), seen);
    }
}

TEST_F(MeshPicture, BonesMoveTheirVerticesAndAnEmptySlotStandsStill) {
    const Asset<Mesh> mesh = Asset<Mesh>::Make("Skin");
    // Two quads beside each other, one for each bone.
    std::vector<Vector3> vertices;
    std::vector<BoneInfluence> influences;
    std::vector<uint32_t> indices;
    const Asset<Mesh> quad = Quad(0.3f);
    for (uint16_t side = 0; side < 2; ++side) {
        const auto first = static_cast<uint32_t>(vertices.size());
        for (const Vector3 v : quad->Vertices()) {
            vertices.push_back(v + Vector3{side ? 1.0f : -1.0f, 0, 0});
            influences.push_back({{side, 0, 0, 0}, {1, 0, 0, 0}});
        }
        for (const uint32_t index : quad->Indices()) indices.push_back(first + index);
    }
    mesh->SetVertices(vertices);
    mesh->SetBoneInfluences(influences);
    mesh->SetTriangles(indices);
    mesh->bindPoses.resize(2);

    SceneObject* figure = SceneObject::Create("Figure");
    figure->Transform().SetPosition({0, 0, 2});
    SceneObject* arm = SceneObject::Create("Arm", figure);
    const auto renderer = figure->AddComponent<SkinnedMeshRenderer>();
    renderer->SetMesh(mesh);
    renderer->SetSharedMaterials({Plain(Red)});
    renderer->bones = {nullptr, &arm->Transform()};
    const auto seen = [] {
        std::string all;
        for (const float x : {-0.5f, 0.5f})
            for (const float y : {0.0f, 0.5f}) all += Seen(x, y);
        return all;
    };
    EXPECT_EQ(seen(), "rkrk");
    arm->Transform().SetLocalPosition({0, 1, 0});
    EXPECT_EQ(seen(), "rkkr");
    figure->Transform().SetPosition({0, 1, 2});
    EXPECT_EQ(seen(), "krkk") << "the empty slot follows the figure";
    arm->Destroy();
    EXPECT_EQ(seen(), "krkr") << "a bone that is gone is an empty slot";
}

TEST_F(MeshPicture, BlendShapesMixByWeight) {
    const Asset<Mesh> mesh = Quad(0.4f);
    std::vector<Vector3> right(4, Vector3{1, 0, 0}), up(4, Vector3{0, 1, 0});
    mesh->AddBlendShape("right", right);
    mesh->AddBlendShape("", up);
    EXPECT_EQ(mesh->BlendShapeCount(), 2u);
    EXPECT_EQ(mesh->BlendShapeIndex("right"), 0);
    EXPECT_EQ(mesh->BlendShapeIndex("left"), -1);

    SceneObject* face = SceneObject::Create("Face");
    face->Transform().SetPosition({0, 0, 2});
    const auto renderer = face->AddComponent<SkinnedMeshRenderer>();
    renderer->SetMesh(mesh);
    renderer->SetSharedMaterials({Plain(Red)});
    EXPECT_EQ(Seen(), 'r');
    renderer->SetBlendShapeWeight(0, 100);
    EXPECT_EQ(Seen(), 'k');
    EXPECT_EQ(Seen(0.5f), 'r');
    renderer->SetBlendShapeWeight(1, -120);
    EXPECT_EQ(renderer->BlendShapeWeight(1), -120) << "kept as given";
    EXPECT_EQ(Seen(0.5f, -0.6f), 'r');
    renderer->SetBlendShapeWeight(0, 0);
    renderer->SetBlendShapeWeight(1, 0);
    EXPECT_EQ(Seen(), 'r');
}

TEST_F(MeshPicture, WhatMovesIsCulledWhereItIs) {
    MeshRenderer* thing = Put(Quad(), Plain(Red), {100, 0, 2});
    EXPECT_EQ(Seen(), 'k');
    thing->Transform().SetPosition({0, 0, 2});
    EXPECT_EQ(Seen(), 'r');
    thing->SetMesh(Quad(0.1f));
    thing->Transform().SetPosition({-2.6f, 0, 2});
    EXPECT_EQ(Seen(-0.9f), 'k');
    thing->SetMesh(Quad(2));
    EXPECT_EQ(Seen(-0.9f), 'r') << "a new mesh has new bounds";
    thing->SetEnabled(false);
    EXPECT_EQ(Seen(-0.9f), 'k');
    thing->SetEnabled(true);
    thing->Transform().SetLocalScale({-1, 1, 1});
    EXPECT_EQ(Seen(-0.9f), 'r') << "a mirrored object shows the same side";
    camera->cullingMask = ~(1u << 5);
    EXPECT_EQ(Seen(-0.9f), 'r');
    thing->Owner().SetLayer(5);
    EXPECT_EQ(Seen(-0.9f), 'k');
}
