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

TEST(Mesh, ListsThatDontFitTheVerticesAreRefused) {
    Mesh mesh("M");
    mesh.SetVertices(std::vector<Vector3>(3));

    EXPECT_THROW(mesh.SetNormals(std::vector<Vector3>(2)), InvalidArgumentError);
    EXPECT_THROW(mesh.SetTriangles(std::vector<uint32_t>{0, 1, 3}), InvalidArgumentError);
    EXPECT_THROW(mesh.AddBlendShape("smile", std::vector<Vector3>(4)), InvalidArgumentError);
}

TEST(Mesh, BoundsAreComputedWhenTrianglesAreSet) {
    Mesh mesh("M");
    mesh.SetVertices(std::vector<Vector3>{{0, 0, 0}, {0, 2, 0}, {4, 0, -6}});
    mesh.SetTriangles(std::vector<uint32_t>{0, 1, 2});
    EXPECT_EQ(mesh.GetBounds().centre, (Vector3{2, 1, -3}));
    EXPECT_EQ(mesh.GetBounds().extents, (Vector3{2, 1, 3}));

    // New vertices alone don't replace bounds that were set by hand.
    mesh.SetBounds({{}, {1000, 1000, 1000}});
    mesh.SetVertices(std::vector<Vector3>(3));
    EXPECT_EQ(mesh.GetBounds().extents.x, 1000);
}

TEST(Mesh, NormalsAndTangentsAreComputedFromCornersAndUv) {
    // Seen from the front, which faces -z, the corners are in clockwise order. u grows along x, v along y.
    Mesh mesh;
    mesh.SetVertices(std::vector<Vector3>{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}});
    mesh.SetUv(std::vector<Vector2>{{0, 0}, {0, 1}, {1, 0}});
    mesh.SetTriangles(std::vector<uint32_t>{0, 1, 2});

    mesh.RecalculateNormals();
    mesh.RecalculateTangents();

    EXPECT_EQ(mesh.Normals()[1], (Vector3{0, 0, -1}));
    const Vector4 tangent = mesh.Tangents()[1];
    EXPECT_EQ((Vector3{tangent.x, tangent.y, tangent.z}), Vector3::Right()) << "along u";
    // w is the sign that makes the cross product point along v.
    EXPECT_EQ(Cross(mesh.Normals()[1], {tangent.x, tangent.y, tangent.z}) * tangent.w, Vector3::Up());
}

TEST(Mesh, TrianglesOfBallAndCubeFaceOutwards) {
    for (const Asset<Mesh>& shape : {shapes::Ball(), shapes::Cube()}) {
        EXPECT_EQ(shape->GetBounds().extents, (Vector3{0.5f, 0.5f, 0.5f}));

        // Both shapes are centred at the origin. So the front is outside if it faces away from the origin.
        const std::span<const uint32_t> corners = shape->Indices();
        for (size_t i = 0; i < corners.size(); i += 3) {
            const auto place = [&](size_t corner) { return shape->Vertices()[corners[i + corner]]; };
            const Vector3 normal = Cross(place(1) - place(0), place(2) - place(0));
            // Triangles at a ball's poles have no area, so the dot product may be 0.
            ASSERT_GT(Dot(normal, place(0)), -1e-6f) << shape->name;
        }
    }
}

TEST(Mesh, CoarseLevelDropsFlatTrianglesButKeepsTheWholeSurface) {
    // A surface of 32 x 32 squares with a step in the middle. One half is black and the other one white, and
    // the edge between them runs across the step.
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
    EXPECT_TRUE(MakeCoarseLevels(mesh, 0).empty()) << "there are no normals yet";

    // Each level has about two thirds of the previous one's triangles, so the fifth has less than a seventh.
    mesh.RecalculateNormals();
    const std::vector<CoarseLevel> levels = MakeCoarseLevels(mesh, 0);
    ASSERT_GE(levels.size(), 5u);
    EXPECT_LT(levels[4].indices.size(), triangles.size() / 7);
    EXPECT_LT(levels[4].error, 0.01f) << "neither the step nor the edge between the colours has moved";

    // Seen from above, the triangles still cover all squares, without holes or overlaps.
    float area = 0;
    for (size_t i = 0; i < levels[4].indices.size(); i += 3) {
        const auto at = [&](size_t corner) { return corners[levels[4].indices[i + corner]]; };
        area += Cross(at(1) - at(0), at(2) - at(0)).y / 2;
    }
    EXPECT_NEAR(area, 32 * 32, 0.1f);
}

TEST(Mesh, CoarseLevelsKeepTheAreaOfAWhiteStripe) {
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
        // Levels that move colours by a whole row may lose the stripe.
        if (level.error >= 1) break;

        // Add up the area of all triangles, each multiplied by how white it is.
        float white = 0;
        for (size_t i = 0; i < level.indices.size(); i += 3) {
            const uint32_t* t = &level.indices[i];
            const Vector3 across = Cross(corners[t[1]] - corners[t[0]], corners[t[2]] - corners[t[0]]);
            white += (colours[t[0]].r + colours[t[1]].r + colours[t[2]].r) / 3 * across.y / 2;
        }
        // Two white rows of squares, each with an area of 1
        EXPECT_NEAR(white, Columns * 2, 0.1f) << level.indices.size() / 3 << " triangles";
    }
}

class MeshPicture : public Stage {};

TEST_F(MeshPicture, ChangesOfADrawnMeshShowInTheNextPicture) {
    const Asset<Mesh> mesh = Quad(0.5f);
    Put(mesh, Plain(Red));
    EXPECT_EQ(Seen(0.4f), 'k') << "beside the small square";

    // Larger, with the same triangles
    const Asset<Mesh> large = Quad(2);
    mesh->SetVertices(large->Vertices());
    EXPECT_EQ(Seen(0.4f), 'r');

    // Vertex colours are multiplied with the material's colour, until they are removed.
    mesh->SetColours(std::vector<Colour>(4, Colour{0, 0, 0, 1}));
    EXPECT_EQ(Seen(), 'k');
    mesh->SetColours({});
    EXPECT_EQ(Seen(), 'r');

    // Triangles aren't drawn while some of their vertices are missing.
    mesh->SetVertices(std::vector<Vector3>(2));
    EXPECT_EQ(Seen(), 'k');

    // Cleared, and filled again
    mesh->Clear();
    EXPECT_EQ(Seen(), 'k');
    const Asset<Mesh> quad = Quad();
    mesh->SetVertices(quad->Vertices());
    mesh->SetTriangles(quad->Indices());
    EXPECT_EQ(Seen(), 'r');
}

TEST_F(MeshPicture, CoarseLevelIsDrawnUntilTrianglesChange) {
    // A flat strip of 400 triangles, which two triangles could replace.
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

    // Count the triangles that are sent to the graphics card.
    static size_t drawn;
    static const auto draw = gl.DrawElements;
    gl.DrawElements = [](GLenum mode, GLsizei count, GLenum type, const void* first) {
        drawn += static_cast<size_t>(count) / 3;
        draw(mode, count, type, first);
    };
    const auto drawAndCountTriangles = [&] {
        drawn = 0;
        EXPECT_EQ(Seen(-0.45f), 'r');
        return drawn;
    };

    EXPECT_LT(drawAndCountTriangles(), Columns / 2);

    // Keep only the left half of the strip. It has no coarse levels, so all its triangles are drawn.
    triangles.resize(triangles.size() / 2);
    mesh->SetTriangles(triangles);
    EXPECT_EQ(drawAndCountTriangles(), Columns);
    EXPECT_EQ(Seen(0.45f), 'k') << "the right half is gone";

    // An empty mesh has no levels either.
    mesh->MakeCoarserLevels();
    mesh->Clear();
    EXPECT_TRUE(mesh->CoarserLevels().empty());

    gl.DrawElements = draw;
}

TEST_F(MeshPicture, IndicesMayNeedMoreThan16Bits) {
    // Only the last four vertices form a square. All others are at the origin.
    Asset<Mesh> mesh = Asset<Mesh>::Make("Many");
    std::vector<Vector3> vertices(70000);
    const Asset<Mesh> quad = Quad();
    std::copy(quad->Vertices().begin(), quad->Vertices().end(), vertices.end() - 4);
    mesh->SetVertices(vertices);
    mesh->SetTriangles(std::vector<uint32_t>{69996, 69997, 69998, 69996, 69998, 69999});

    Put(mesh, Plain(Green));
    EXPECT_EQ(Seen(), 'g');
}

namespace {

/// Colours as the bytes of a stream: red is the lowest byte, alpha the highest.
constexpr uint32_t RedBytes = 0xff0000ff, GreenBytes = 0xff00ff00;

}  // namespace

TEST_F(MeshPicture, VerticesCanBeSetAsStreamsOfBytes) {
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
    mesh->SetStream(2, Bytes(std::vector<uint32_t>(4, RedBytes)));
    mesh->SetTriangles(quad->Indices());
    EXPECT_EQ(mesh->GetBounds().extents, (Vector3{1, 1, 0}));

    // The texture is white below and black above.
    const auto material = Plain(Colour::White());
    const auto texture = Asset<Texture>::Make(1, 2);
    texture->filter = TextureFilter::Point;
    texture->SetPixel(0, 0, Colour::White());
    texture->SetPixel(0, 1, Colour::Black());
    material->SetMainTexture(texture);
    Put(mesh, material, {0, 0, 1.2f});
    EXPECT_EQ(Seen(0, -0.4f), 'r');
    EXPECT_EQ(Seen(0, 0.4f), 'k');

    // Replace only the colours.
    mesh->SetStream(2, Bytes(std::vector<uint32_t>(4, GreenBytes)));
    EXPECT_EQ(Seen(0, -0.4f), 'g');

    // Refused: three colours for four vertices, a fourth stream, and texture coordinates with nine parts
    EXPECT_THROW(mesh->SetStream(2, Bytes(std::vector<uint32_t>(3))), InvalidArgumentError);
    EXPECT_THROW(mesh->SetStream(3, {}), InvalidArgumentError);
    EXPECT_THROW(
        mesh->SetLayout(4, std::vector<VertexElement>{{VertexAttribute::Uv0, VertexFormat::Byte, 9, 0}}),
        InvalidArgumentError);
}

TEST_F(MeshPicture, DrawnMeshCanGetItsLayoutAndStreamsAgain) {
    const Asset<Mesh> mesh = Asset<Mesh>::Make("Changing"), quad = Quad();
    Put(mesh, Plain(Colour::White()));
    for (const auto& [colour, seen] : {std::pair(RedBytes, 'r'), std::pair(GreenBytes, 'g')}) {
        mesh->SetLayout(4,
                        std::vector<VertexElement>{{VertexAttribute::Position, VertexFormat::Float32, 3, 0},
                                                   {VertexAttribute::Colour, VertexFormat::Byte, 4, 1}});
        mesh->SetStream(0, std::as_bytes(quad->Vertices()));
        mesh->SetStream(1, Bytes(std::vector<uint32_t>(4, colour)));
        mesh->SetTriangles(quad->Indices());
        EXPECT_EQ(Seen(), seen);
    }
}

TEST_F(MeshPicture, VerticesFollowTheirBoneOrElseTheFigure) {
    const Asset<Mesh> mesh = Asset<Mesh>::Make("Skin");
    // Two quads beside each other. The left one belongs to bone 0, the right one to bone 1.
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
    // Bone 0 is missing.
    renderer->bones = {nullptr, &arm->Transform()};

    // Returns what is seen at the left, above it, at the right, and above that.
    const auto lookAtFourPlaces = [] {
        std::string all;
        for (const float x : {-0.5f, 0.5f})
            for (const float y : {0.0f, 0.5f}) all += Seen(x, y);
        return all;
    };
    EXPECT_EQ(lookAtFourPlaces(), "rkrk");

    // Raise only the arm, then only the figure. The arm is a child of the figure.
    arm->Transform().SetLocalPosition({0, 1, 0});
    EXPECT_EQ(lookAtFourPlaces(), "rkkr");
    figure->Transform().SetPosition({0, 1, 2});
    EXPECT_EQ(lookAtFourPlaces(), "krkk");  // the right quad is now above both of its places

    // Without its bone, the right quad follows the figure as well.
    arm->Destroy();
    EXPECT_EQ(lookAtFourPlaces(), "krkr");
}

TEST_F(MeshPicture, BlendShapesMoveVerticesByTheirWeight) {
    // Shape 0 moves the square to the right, shape 1 moves it up.
    const Asset<Mesh> mesh = Quad(0.4f);
    mesh->AddBlendShape("right", std::vector<Vector3>(4, Vector3{1, 0, 0}));
    mesh->AddBlendShape("", std::vector<Vector3>(4, Vector3{0, 1, 0}));
    EXPECT_EQ(mesh->BlendShapeCount(), 2u);
    EXPECT_EQ(mesh->BlendShapeIndex("right"), 0);
    EXPECT_EQ(mesh->BlendShapeIndex("left"), -1) << "there is no such shape";

    SceneObject* face = SceneObject::Create("Face");
    face->Transform().SetPosition({0, 0, 2});
    const auto renderer = face->AddComponent<SkinnedMeshRenderer>();
    renderer->SetMesh(mesh);
    renderer->SetSharedMaterials({Plain(Red)});
    EXPECT_EQ(Seen(), 'r');

    // A weight of 100 moves it by the whole distance.
    renderer->SetBlendShapeWeight(0, 100);
    EXPECT_EQ(Seen(), 'k');
    EXPECT_EQ(Seen(0.5f), 'r');

    // Weights aren't limited to 0 to 100: this one moves it down, farther than the shape would move it up.
    renderer->SetBlendShapeWeight(1, -120);
    EXPECT_EQ(renderer->BlendShapeWeight(1), -120);
    EXPECT_EQ(Seen(0.5f, -0.6f), 'r');

    renderer->SetBlendShapeWeight(0, 0);
    renderer->SetBlendShapeWeight(1, 0);
    EXPECT_EQ(Seen(), 'r');
}

TEST_F(MeshPicture, OnlyEnabledObjectsInViewAndInLayersOfTheCameraAreDrawn) {
    MeshRenderer* thing = Put(Quad(), Plain(Red), {100, 0, 2});
    EXPECT_EQ(Seen(), 'k');
    thing->Transform().SetPosition({0, 0, 2});
    EXPECT_EQ(Seen(), 'r');

    // To the left of the picture, whose edge is at x = -2, only a larger mesh brings the object into view.
    thing->SetMesh(Quad(0.1f));
    thing->Transform().SetPosition({-2.6f, 0, 2});
    EXPECT_EQ(Seen(-0.9f), 'k');
    thing->SetMesh(Quad(2));
    EXPECT_EQ(Seen(-0.9f), 'r');

    // Disable its renderer for a while. Then mirror the object: it still shows its front.
    thing->SetEnabled(false);
    EXPECT_EQ(Seen(-0.9f), 'k');
    thing->SetEnabled(true);
    thing->Transform().SetLocalScale({-1, 1, 1});
    EXPECT_EQ(Seen(-0.9f), 'r');

    // The camera leaves out layer 5.
    camera->cullingMask = ~(1u << 5);
    EXPECT_EQ(Seen(-0.9f), 'r');
    thing->Owner().SetLayer(5);
    EXPECT_EQ(Seen(-0.9f), 'k');
}
