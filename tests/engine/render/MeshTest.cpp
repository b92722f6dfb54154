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

TEST(Mesh, StreamsThatDontFitTheLayoutAreRefused) {
    Mesh mesh("M");
    const VertexElement colours[] = {{VertexAttribute::Colour, VertexFormat::Byte, /*components=*/4}};
    mesh.SetLayout(/*vertexCount=*/4, colours);
    EXPECT_THROW(mesh.SetStream(0, Bytes(std::vector<uint32_t>(3))), InvalidArgumentError);
    EXPECT_THROW(mesh.SetStream(1, {}), InvalidArgumentError) << "there is only stream 0";

    const VertexElement nineComponents[] = {{VertexAttribute::Uv0, VertexFormat::Byte, /*components=*/9}};
    EXPECT_THROW(mesh.SetLayout(/*vertexCount=*/4, nineComponents), InvalidArgumentError);
}

TEST(Mesh, SettingTrianglesComputesTheBoundsButSettingVerticesKeepsThem) {
    Mesh mesh("M");
    mesh.SetVertices(std::vector<Vector3>{{0, 0, 0}, {0, 2, 0}, {4, 0, -6}});
    mesh.SetTriangles(std::vector<uint32_t>{0, 1, 2});
    EXPECT_EQ(mesh.GetBounds().centre, (Vector3{2, 1, -3}));
    EXPECT_EQ(mesh.GetBounds().extents, (Vector3{2, 1, 3}));

    mesh.SetBounds({{}, {1000, 1000, 1000}});
    mesh.SetVertices(std::vector<Vector3>(3));
    EXPECT_EQ(mesh.GetBounds().extents.x, 1000);
}

TEST(Mesh, NormalsAndTangentsAreComputedFromCornersAndUv) {
    // Seen from the front, the corners are in clockwise order. u grows along x, v along y.
    Mesh mesh;
    mesh.SetVertices(std::vector<Vector3>{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}});
    mesh.SetUv(std::vector<Vector2>{{0, 0}, {0, 1}, {1, 0}});
    mesh.SetTriangles(std::vector<uint32_t>{0, 1, 2});

    mesh.RecalculateNormals();
    mesh.RecalculateTangents();

    const Vector3 normal = mesh.Normals()[1];
    EXPECT_EQ(normal, (Vector3{0, 0, -1}));
    const Vector4 tangent = mesh.Tangents()[1];
    const Vector3 alongU{tangent.x, tangent.y, tangent.z};
    EXPECT_EQ(alongU, (Vector3{1, 0, 0}));
    const Vector3 alongV = Cross(normal, alongU) * tangent.w;
    EXPECT_EQ(alongV, (Vector3{0, 1, 0}));
}

TEST(Mesh, TrianglesOfBallAndCubeFaceOutwards) {
    for (const Asset<Mesh>& shape : {shapes::Ball(), shapes::Cube()}) {
        EXPECT_EQ(shape->GetBounds().extents, (Vector3{0.5f, 0.5f, 0.5f}));

        // Both shapes are centred at the origin, so the front of each triangle must face away from it.
        const std::span<const uint32_t> corners = shape->Indices();
        for (size_t i = 0; i < corners.size(); i += 3) {
            const auto place = [&](size_t corner) { return shape->Vertices()[corners[i + corner]]; };
            const Vector3 normal = Cross(place(1) - place(0), place(2) - place(0));
            ASSERT_GT(Dot(normal, place(0)), -1e-6f) << shape->name;  // 0 for triangles without an area
        }
    }
}

TEST(Mesh, CoarseLevelDropsFlatTrianglesButKeepsTheWholeSurface) {
    // A surface of 32 x 32 squares, with a step in the middle. Across the step, black meets white.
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
    EXPECT_TRUE(MakeCoarseLevels(mesh, /*subMesh=*/0).empty()) << "there are no normals yet";

    mesh.RecalculateNormals();
    const std::vector<CoarseLevel> levels = MakeCoarseLevels(mesh, /*subMesh=*/0);
    ASSERT_GE(levels.size(), 5u);
    const CoarseLevel& fifth = levels[4];
    EXPECT_LT(fifth.indices.size(), triangles.size() / 7);
    EXPECT_LT(fifth.error, 0.01f) << "neither the step nor the edge between the colours has moved";

    // Seen from above, the triangles still cover all squares.
    float area = 0;
    for (size_t i = 0; i < fifth.indices.size(); i += 3) {
        const auto at = [&](size_t corner) { return corners[fifth.indices[i + corner]]; };
        area += Cross(at(1) - at(0), at(2) - at(0)).y / 2;
    }
    EXPECT_NEAR(area, 32 * 32, 0.1f);
}

TEST(Mesh, CoarseLevelsKeepTheAreaOfAWhiteStripe) {
    // Rows of squares, of which two are white and the others black. Each row has its own vertices.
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
        EXPECT_NEAR(white, Columns * 2, 0.1f) << level.indices.size() / 3 << " triangles";
    }
}

class MeshPicture : public Stage {};

TEST_F(MeshPicture, ChangesOfADrawnMeshShowInTheNextPicture) {
    const Asset<Mesh> mesh = Quad(0.5f), large = Quad(2);
    Put(mesh, Plain(Red));
    EXPECT_EQ(DrawnColour(0.4f), "black") << "beside the small square";
    mesh->SetVertices(large->Vertices());
    EXPECT_EQ(DrawnColour(0.4f), "red");

    mesh->SetColours(std::vector<Colour>(4, Colour::Black()));
    EXPECT_EQ(DrawnColour(), "black");
    mesh->SetColours({});
    EXPECT_EQ(DrawnColour(), "red");

    mesh->SetVertices(std::vector<Vector3>(2));
    EXPECT_EQ(DrawnColour(), "black") << "the triangles need four vertices";

    mesh->Clear();
    EXPECT_EQ(DrawnColour(), "black");
    mesh->SetVertices(large->Vertices());
    mesh->SetTriangles(large->Indices());
    EXPECT_EQ(DrawnColour(), "red");
}

TEST_F(MeshPicture, CoarseLevelIsDrawnUntilTrianglesChange) {
    // A flat strip of 400 triangles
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

    // Replace the function that draws triangles by one that also counts them.
    static size_t drawn;
    static const auto draw = gl.DrawElements;
    gl.DrawElements = [](GLenum mode, GLsizei count, GLenum type, const void* first) {
        drawn += static_cast<size_t>(count) / 3;
        draw(mode, count, type, first);
    };
    const auto drawAndCountTriangles = [&] {
        drawn = 0;
        EXPECT_EQ(DrawnColour(-0.45f), "red");
        return drawn;
    };

    EXPECT_LT(drawAndCountTriangles(), 100u);

    // Keep only the left half of the strip.
    triangles.resize(triangles.size() / 2);
    mesh->SetTriangles(triangles);
    EXPECT_EQ(drawAndCountTriangles(), 200u) << "all that are left";
    EXPECT_EQ(DrawnColour(0.45f), "black") << "the right half is gone";

    mesh->MakeCoarserLevels();
    mesh->Clear();
    EXPECT_TRUE(mesh->CoarserLevels().empty());

    gl.DrawElements = draw;
}

TEST_F(MeshPicture, IndicesMayNeedMoreThan16Bits) {
    // Only the last four of 70000 vertices form a square.
    Asset<Mesh> mesh = Asset<Mesh>::Make("Many");
    std::vector<Vector3> vertices(70000);
    const Asset<Mesh> quad = Quad();
    std::copy(quad->Vertices().begin(), quad->Vertices().end(), vertices.end() - 4);
    mesh->SetVertices(vertices);
    mesh->SetTriangles(std::vector<uint32_t>{69996, 69997, 69998, 69996, 69998, 69999});

    Put(mesh, Plain(Green));
    EXPECT_EQ(DrawnColour(), "green");
}

namespace {

/// Colours as the bytes of a stream: red is the lowest byte, alpha the highest.
constexpr uint32_t RedBytes = 0xff0000ff, GreenBytes = 0xff00ff00;

}  // namespace

TEST_F(MeshPicture, VerticesCanBeSetAsStreamsOfBytes) {
    const Asset<Mesh> mesh = Asset<Mesh>::Make("Square");
    const VertexElement layout[] = {
        {VertexAttribute::Position, VertexFormat::Float32, /*components=*/3, /*stream=*/0},
        {VertexAttribute::Uv0, VertexFormat::Float16, /*components=*/2, /*stream=*/1},
        {VertexAttribute::Colour, VertexFormat::Byte, /*components=*/4, /*stream=*/2}};
    mesh->SetLayout(/*vertexCount=*/4, layout);
    const Asset<Mesh> quad = Quad();
    mesh->SetStream(0, std::as_bytes(quad->Vertices()));
    std::vector<uint16_t> uv;
    for (const Vector2 at : quad->Uv()) uv.insert(uv.end(), {ToHalf(at.x), ToHalf(at.y)});
    mesh->SetStream(1, Bytes(uv));
    mesh->SetStream(2, Bytes(std::vector<uint32_t>(4, RedBytes)));
    mesh->SetTriangles(quad->Indices());
    EXPECT_EQ(mesh->GetBounds().extents, (Vector3{1, 1, 0}));

    // The texture is white below and black above.
    const auto texture = Asset<Texture>::Make(1, 2);
    texture->filter = TextureFilter::Point;
    texture->SetPixel(0, 0, Colour::White());
    texture->SetPixel(0, 1, Colour::Black());
    const auto material = Plain(Colour::White());
    material->SetMainTexture(texture);
    Put(mesh, material);
    EXPECT_EQ(DrawnColours({{0, -0.3f}, {0, 0.3f}}), "red black");

    mesh->SetStream(2, Bytes(std::vector<uint32_t>(4, GreenBytes)));
    EXPECT_EQ(DrawnColours({{0, -0.3f}, {0, 0.3f}}), "green black");
}

TEST_F(MeshPicture, SettingLayoutAndStreamsAgainReplacesTheDrawnVertices) {
    const Asset<Mesh> mesh = Asset<Mesh>::Make("Changing"), quad = Quad();
    Put(mesh, Plain(Colour::White()));
    const auto setSquare = [&](uint32_t colour) {
        const VertexElement layout[] = {
            {VertexAttribute::Position, VertexFormat::Float32, /*components=*/3, /*stream=*/0},
            {VertexAttribute::Colour, VertexFormat::Byte, /*components=*/4, /*stream=*/1}};
        mesh->SetLayout(/*vertexCount=*/4, layout);
        mesh->SetStream(0, std::as_bytes(quad->Vertices()));
        mesh->SetStream(1, Bytes(std::vector<uint32_t>(4, colour)));
        mesh->SetTriangles(quad->Indices());
    };
    setSquare(RedBytes);
    EXPECT_EQ(DrawnColour(), "red");
    setSquare(GreenBytes);
    EXPECT_EQ(DrawnColour(), "green");
}

TEST_F(MeshPicture, VerticesFollowTheirBoneOrElseTheFigure) {
    // Two squares. The left one belongs to bone 0, the right one to bone 1.
    const Asset<Mesh> mesh = Asset<Mesh>::Make("Skin"), quad = Quad(0.3f);
    std::vector<Vector3> vertices;
    std::vector<BoneInfluence> influences;
    for (uint16_t bone = 0; bone < 2; ++bone) {
        for (const Vector3 corner : quad->Vertices()) {
            vertices.push_back(corner + Vector3{bone == 0 ? -1.0f : 1.0f, 0, 0});
            influences.push_back({.bones = {bone}, .weights = {1}});
        }
    }
    mesh->SetVertices(vertices);
    mesh->SetBoneInfluences(influences);
    mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7});
    mesh->bindPoses.resize(2);

    SceneObject* figure = SceneObject::Create("Figure");
    figure->Transform().SetPosition({0, 0, 2});
    SceneObject* arm = SceneObject::Create("Arm", figure);
    const auto renderer = figure->AddComponent<SkinnedMeshRenderer>();
    renderer->SetMesh(mesh);
    renderer->SetSharedMaterials({Plain(Red)});
    renderer->bones = {nullptr, &arm->Transform()};  // bone 0 is missing

    // The colours at the left and the right, in the middle of the picture and above that
    const auto middleRow = [] { return DrawnColours({{-0.5f, 0}, {0.5f, 0}}); };
    const auto upperRow = [] { return DrawnColours({{-0.5f, 0.5f}, {0.5f, 0.5f}}); };
    EXPECT_EQ(middleRow(), "red red");
    EXPECT_EQ(upperRow(), "black black");

    arm->Transform().SetLocalPosition({0, 1, 0});
    EXPECT_EQ(middleRow(), "red black");
    EXPECT_EQ(upperRow(), "black red");

    figure->Transform().SetPosition({0, 1, 2});
    EXPECT_EQ(middleRow(), "black black");
    EXPECT_EQ(upperRow(), "red black") << "the right square is even higher";

    // Without its bone, the right square follows the figure as well.
    arm->Destroy();
    EXPECT_EQ(middleRow(), "black black");
    EXPECT_EQ(upperRow(), "red red");
}

TEST_F(MeshPicture, BlendShapesMoveVerticesByTheirWeight) {
    const Asset<Mesh> mesh = Quad(0.4f);
    mesh->AddBlendShape("right", std::vector<Vector3>(4, Vector3{1, 0, 0}));
    mesh->AddBlendShape("up", std::vector<Vector3>(4, Vector3{0, 1, 0}));
    constexpr int Right = 0, Up = 1;
    EXPECT_EQ(mesh->BlendShapeCount(), 2u);
    EXPECT_EQ(mesh->BlendShapeIndex("right"), Right);
    EXPECT_EQ(mesh->BlendShapeIndex("unknown"), -1);

    SceneObject* face = SceneObject::Create("Face");
    face->Transform().SetPosition({0, 0, 2});
    const auto renderer = face->AddComponent<SkinnedMeshRenderer>();
    renderer->SetMesh(mesh);
    renderer->SetSharedMaterials({Plain(Red)});
    EXPECT_EQ(DrawnColour(), "red");

    // A weight of 100 moves the square by 1 unit. The picture is 4 units wide, from -1 to 1.
    renderer->SetBlendShapeWeight(Right, 100);
    EXPECT_EQ(DrawnColours({{0, 0}, {0.5f, 0}}), "black red");

    // Weights may also be negative or above 100.
    renderer->SetBlendShapeWeight(Up, -120);
    EXPECT_EQ(renderer->BlendShapeWeight(Up), -120);
    EXPECT_EQ(DrawnColour(0.5f, -0.6f), "red");

    renderer->SetBlendShapeWeight(Right, 0);
    renderer->SetBlendShapeWeight(Up, 0);
    EXPECT_EQ(DrawnColour(), "red");
}

TEST_F(MeshPicture, OnlyEnabledObjectsInViewAndInLayersOfTheCameraAreDrawn) {
    MeshRenderer* square = Put(Quad(), Plain(Red), {100, 0, 2});
    EXPECT_EQ(DrawnColour(), "black");
    square->Transform().SetPosition({0, 0, 2});
    EXPECT_EQ(DrawnColour(), "red");

    // The picture ends at x = -2. Only a larger mesh reaches into it from the left.
    square->SetMesh(Quad(0.1f));
    square->Transform().SetPosition({-2.6f, 0, 2});
    EXPECT_EQ(DrawnColour(-0.9f), "black");
    square->SetMesh(Quad(2));
    EXPECT_EQ(DrawnColour(-0.9f), "red");
    square->Transform().SetLocalScale({-1, 1, 1});
    EXPECT_EQ(DrawnColour(-0.9f), "red") << "mirrored, but still seen from the front";

    square->SetEnabled(false);
    EXPECT_EQ(DrawnColour(-0.9f), "black");
    square->SetEnabled(true);
    EXPECT_EQ(DrawnColour(-0.9f), "red");

    constexpr int Layer = 12;
    camera->cullingMask = ~(1u << Layer);
    EXPECT_EQ(DrawnColour(-0.9f), "red");
    square->Owner().SetLayer(Layer);
    EXPECT_EQ(DrawnColour(-0.9f), "black");
    camera->cullingMask = UINT32_MAX;
    EXPECT_EQ(DrawnColour(-0.9f), "red");
    camera->shadowMask = 1u << Layer;
    EXPECT_EQ(DrawnColour(-0.9f), "black") << "only its shadow is drawn";
}
