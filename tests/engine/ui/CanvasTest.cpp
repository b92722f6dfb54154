#include "engine/ui/CanvasDrawing.h"

#include <random>

#include "engine/render/Camera.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Selectable.h"
#include "tests/engine/render/Allocations.h"
#include "tests/engine/ui/Painter.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;
using namespace engine::ui;

class Canvases : public UiStage {
protected:
    Image* Coloured(SceneObject* parent, const Rectangle& place, Colour colour) {
        const auto image = Box("Image", parent, place)->AddComponent<Image>();
        image->SetColour(colour);
        return image;
    }
    /// Runs a frame, and returns the colour of a pixel on the screen.
    Colour Pixel(int x, int y) {
        app->RunFrame();
        Painter painter(400, 300, Colour::Black());
        painter.PaintCanvases();
        return painter.At(x, y);
    }

    const Colour red{1, 0, 0, 1}, green{0, 1, 0, 1}, blue{0, 0, 1, 1};
};

TEST_F(Canvases, DrawChildrenOverParentsAndLaterSiblingsOverEarlierOnes) {
    Image* first = Coloured(canvas, {0, 0, 100, 100}, red);
    Coloured(&first->Owner(), {0, 0, 60, 60}, green);
    Image* last = Coloured(canvas, {50, 0, 100, 100}, blue);
    EXPECT_EQ(Pixel(20, 20), green);
    EXPECT_EQ(Pixel(55, 20), blue);
    EXPECT_EQ(Pixel(20, 80), red);

    last->Owner().SetSiblingIndex(0);
    EXPECT_EQ(Pixel(55, 20), green);
    first->Owner().SetActive(false);
    EXPECT_EQ(Pixel(55, 20), blue);

    // Canvases cover each other in their sorting order.
    SceneObject* above = SceneObject::Create("Above", nullptr, true);
    above->AddComponent<Canvas>()->SetSortingOrder(1);
    Coloured(above, {0, 0, 400, 300}, red);
    EXPECT_EQ(Pixel(55, 20), red);
    canvas->GetComponent<Canvas>()->SetSortingOrder(2);
    EXPECT_EQ(Pixel(55, 20), blue);
}

TEST_F(Canvases, CutWhatLeavesAClip) {
    SceneObject* view = Box("View", canvas, {100, 100, 50, 50});
    view->AddComponent<Clip>();
    Image* image = Coloured(view, {-20, -20, 200, 40}, red);
    EXPECT_EQ(Pixel(99, 110), Colour::Black());
    EXPECT_EQ(Pixel(100, 110), red);
    EXPECT_EQ(Pixel(149, 119), red);
    EXPECT_EQ(Pixel(150, 119), Colour::Black());
    EXPECT_EQ(Pixel(120, 120), Colour::Black());
    // If an image is completely outside the clip, nothing is drawn.
    image->Rectangle().SetAnchoredPosition({60, 0});
    app->RunFrame();
    EXPECT_TRUE(canvas->GetComponent<Canvas>()->Drawing().Chunks()[0]->mesh.Empty());
}

TEST_F(Canvases, FadeWithTheirGroups) {
    SceneObject* outer = Box("Outer", canvas, {0, 0, 100, 100});
    outer->AddComponent<CanvasGroup>()->SetAlpha(0.5f);
    SceneObject* inner = Box("Inner", outer, {0, 0, 100, 100});
    Coloured(inner, {0, 0, 100, 100}, red);
    EXPECT_NEAR(Pixel(5, 5).r, 0.5f, 0.01f);
    inner->AddComponent<CanvasGroup>()->SetAlpha(0.5f);
    EXPECT_NEAR(Pixel(5, 5).r, 0.25f, 0.01f);
}

TEST_F(Canvases, ShowTextSharpAtEveryScale) {
    auto* label = Add<Label>("Text", {0, 0, 300, 100});
    label->SetText("晚霞 H");
    for (const float scale : {0.5f, 1.0f, 1.7f}) {
        canvas->GetComponent<Canvas>()->SetScaleFactor(scale);
        app->RunFrame();
        app->RunFrame();
        const CanvasChunk& chunk = *canvas->GetComponent<Canvas>()->Drawing().Chunks()[0];
        const Matrix& place = RectangleTransform::Of(*canvas)->WorldMatrix();
        ASSERT_FALSE(chunk.mesh.Empty());
        for (const CanvasVertex& vertex : chunk.mesh.vertices) {
            // Glyphs are rendered for exact pixels, so vertices must be at whole pixels.
            const Vector3 pixel = place.TransformPoint(vertex.position);
            EXPECT_NEAR(pixel.x, std::round(pixel.x), 0.01f);
            EXPECT_NEAR(pixel.y, std::round(pixel.y), 0.01f);
        }
    }
}

TEST_F(Canvases, FillACardAtScalesThatHardlyDiffer) {
    Image* card = Coloured(canvas, {0, 0, 200, 200}, red);
    card->SetShape("card");
    for (const float scale : {0.999f, 1.001f}) {
        canvas->GetComponent<Canvas>()->SetScaleFactor(scale);
        EXPECT_NEAR(Pixel(100, 100).r, 1, 0.01f) << scale;
    }
}

TEST_F(Canvases, DrawAMeshOfTheirOwn) {
    auto* renderer = Add<CanvasRenderer>("Mesh", {10, 10, 50, 50});
    VertexBuilder builder;
    for (const Vector2 corner : {Vector2{0, 0}, {20, 0}, {20, 20}, {0, 20}})
        builder.AddVertex({corner.x, corner.y, 0}, green);
    builder.AddTriangle(0, 1, 2);
    builder.AddTriangle(2, 3, 0);
    CanvasMesh mesh;
    builder.FillMesh(mesh);
    renderer->SetMesh(mesh);
    EXPECT_EQ(Pixel(15, 15), green);
    auto texture = Asset<Texture>::Make(1, 1);
    texture->SetPixel(0, 0, {1, 1, 0, 1});
    renderer->SetTexture(texture);
    renderer->SetTint({1, 1, 0, 0.5f});
    EXPECT_NEAR(Pixel(15, 15).g, 0.5f, 0.01f);
    renderer->Clear();
    EXPECT_EQ(Pixel(15, 15), Colour::Black());
}

TEST_F(Canvases, KeepTheBordersOfASlicedSprite) {
    auto texture = Asset<Texture>::Make(4, 4);
    texture->filter = TextureFilter::Point;
    for (int i = 0; i < 16; ++i)
        texture->SetPixel(i % 4, i / 4, i % 4 == 0 ? red : i / 4 == 3 ? blue : green);
    Image* image = Coloured(canvas, {0, 0, 100, 50}, Colour::White());
    Asset<Sprite> sprite = Sprite::Of(texture);
    sprite->border = {1, 0, 0, 1};
    sprite->texelsPerUnit = 0.1f;
    image->SetSprite(sprite);
    image->SetImageType(ImageType::Sliced);
    EXPECT_EQ(Pixel(4, 20), red);
    EXPECT_EQ(Pixel(50, 45), blue);
    EXPECT_EQ(Pixel(90, 30), green);
    image->SetFillAmount(0.5f);
    EXPECT_EQ(Pixel(40, 30), green);
    EXPECT_EQ(Pixel(60, 30), Colour::Black());
}

TEST_F(Canvases, ShowAPartOfAPictureAlsoUpsideDown) {
    // One colour for each quarter of the texture.
    auto texture = Asset<Texture>::Make(16, 16);
    for (int i = 0; i < 256; ++i) {
        const bool right = i % 16 >= 8, top = i >= 128;
        texture->SetPixel(i % 16, i / 16, top ? right ? Colour::White() : blue : right ? green : red);
    }
    auto* image = Add<RawImage>("Film", {0, 0, 100, 100});
    image->SetPicture(texture);
    const auto corners = [&] {
        return std::vector{Pixel(25, 25), Pixel(75, 25), Pixel(25, 75), Pixel(75, 75)};
    };
    EXPECT_EQ(corners(), (std::vector{red, green, blue, Colour::White()}));
    image->SetUvRect({0, 1, 1, -1});
    EXPECT_EQ(corners(), (std::vector{blue, Colour::White(), red, green}));
    image->SetUvRect({0.5f, 0, 0.5f, 0.5f});
    EXPECT_EQ(corners(), (std::vector{green, green, green, green}));
}

TEST_F(Canvases, DoNothingWhenNothingChanges) {
    std::vector<Label*> labels;
    for (int i = 0; i < 500; ++i) {
        labels.push_back(Add<Label>("Label", {0, static_cast<float>(i % 20) * 15, 90, 15}));
        labels.back()->SetText("第 " + std::to_string(i) + " 行");
    }
    labels[3]->Owner().AddComponent<Button>()->Select();
    input.MoveMouse({45, 50});
    for (int i = 0; i < 20; ++i) app->RunFrame();
    const auto counts = [] {
        return std::tuple(CanvasDrawing::BuildCount(), TextLayout::ShapeCount(), Layout::ArrangeCount());
    };
    const auto [built, shaped, laidOut] = counts();
    const size_t allocations = Allocations();
    for (int i = 0; i < 10; ++i) app->RunFrame();
    EXPECT_EQ(Allocations(), allocations);
    EXPECT_EQ(counts(), std::tuple(built, shaped, laidOut));
    labels[250]->SetText("changed");
    app->RunFrame();
    EXPECT_EQ(counts(), std::tuple(built + 1, shaped + 1, laidOut));
}

TEST_F(Canvases, LeaveTheRestAloneWhenOneThingChanges) {
    for (int i = 0; i < 500; ++i)
        Add<Label>("Label", {0, 0, 90, 15})->SetText("第 " + std::to_string(i) + " 行");
    SceneObject* inner = Box("Inner", canvas, {200, 0, 100, 100});
    inner->AddComponent<Canvas>();
    Image* innerDot = Coloured(inner, {0, 0, 50, 50}, green);
    Image* dot = Coloured(canvas, {250, 0, 20, 20}, red);
    EXPECT_EQ(Pixel(225, 20), green);
    EXPECT_EQ(Pixel(255, 10), red);
    const auto builds = [&](auto&& change) {
        app->RunFrame();
        const uint64_t before = CanvasDrawing::BuildCount();
        change();
        app->RunFrame();
        return CanvasDrawing::BuildCount() - before;
    };
    EXPECT_LE(builds([&] { dot->Owner().SetActive(false); }), 2u);
    EXPECT_LE(builds([&] { dot->Owner().SetActive(true); }), 2u);
    EXPECT_EQ(builds([&] { innerDot->SetColour(blue); }), 1u);
    // If a canvas moves by whole pixels, none of its widgets are rebuilt.
    EXPECT_EQ(builds([&] { inner->Transform().SetLocalPosition({-100, -50, 0}); }), 0u);
    EXPECT_EQ(Pixel(105, 105), blue);
    EXPECT_EQ(Pixel(225, 20), Colour::Black());
    // If the inner canvas is disabled, the outer one draws its widgets.
    inner->GetComponent<Canvas>()->SetEnabled(false);
    EXPECT_EQ(Pixel(105, 105), blue);
}

TEST_F(Canvases, CostNothingInTheWorldWhileTheyWalk) {
    const auto camera = SceneObject::Create("Camera")->AddComponent<Camera>();
    camera->Owner().SetTag("MainCamera");
    std::vector<SceneObject*> names;
    for (int i = 0; i < 20; ++i) {
        // A canvas in the world is a root canvas, even if its object is below another canvas.
        SceneObject* name = SceneObject::Create("Name", i % 2 ? canvas : nullptr, true);
        name->AddComponent<Canvas>()->SetMode(CanvasMode::World);
        name->Transform().SetPositionAndRotation({0, 0, 5}, {});
        name->Transform().SetLocalScale(Vector3::One() * 0.01f);
        Box("Text", name, {0, 0, 100, 20})->AddComponent<Label>()->SetText("朋友 " + std::to_string(i));
        names.push_back(name);
    }
    for (int i = 0; i < 3; ++i) app->RunFrame();
    EXPECT_EQ(Canvas::Roots().size(), 21u);
    const uint64_t built = CanvasDrawing::BuildCount();
    const size_t allocations = Allocations();
    for (int i = 0; i < 10; ++i) {
        for (SceneObject* name : names) name->Transform().SetPosition({static_cast<float>(i) * 0.1f, 0, 5});
        camera->Transform().SetPosition({0, static_cast<float>(i) * 0.1f, 0});
        app->RunFrame();
    }
    EXPECT_EQ(CanvasDrawing::BuildCount(), built);
    EXPECT_EQ(Allocations(), allocations);
    // When the camera comes close, text is rendered again with more pixels.
    const size_t before = names[0]->GetComponent<Canvas>()->Drawing().Chunks()[0]->version;
    camera->Transform().SetPosition({0, 0, 4});
    app->RunFrame();
    EXPECT_GT(names[0]->GetComponent<Canvas>()->Drawing().Chunks()[0]->version, before);
}

TEST_F(Canvases, CostNothingInTheWorldWithoutACamera) {
    SceneObject* sign = SceneObject::Create("Sign", nullptr, true);
    sign->AddComponent<Canvas>()->SetMode(CanvasMode::World);
    Box("Text", sign, {0, 0, 100, 20})->AddComponent<Label>()->SetText("Hello");
    for (int i = 0; i < 3; ++i) app->RunFrame();
    const uint64_t built = CanvasDrawing::BuildCount();
    app->RunFrame();
    EXPECT_EQ(CanvasDrawing::BuildCount(), built);
}

TEST_F(Canvases, KeepTheirPicturesWhenTheAtlasGrows) {
    auto* label = Add<Label>("Text", {0, 0, 100, 50});
    label->SetFontSize(40);
    label->SetText("国");
    const auto ink = [&] {
        Painter painter(400, 300, Colour::Black());
        painter.PaintCanvases();
        float sum = 0;
        for (int i = 0; i < 50 * 50; ++i) sum += painter.At(i % 50, i / 50).r;
        return sum;
    };
    app->RunFrame();
    const float seen = ink();
    EXPECT_GT(seen, 100);
    const float size = Atlas::Shared().Size();
    const uint32_t generation = Atlas::Shared().Generation();
    SceneObject* elsewhere = SceneObject::Create("Elsewhere", nullptr, true);
    elsewhere->AddComponent<Canvas>();
    for (int i = 0; Atlas::Shared().Size() == size && Atlas::Shared().Generation() == generation; ++i) {
        const auto other = Box("Other", elsewhere, {200, 0, 100, 50})->AddComponent<Label>();
        other->SetFontSize(static_cast<float>(200 + i));
        other->SetText("国");
        app->RunFrame();
    }
    EXPECT_EQ(ink(), seen);
}

namespace {

/// Returns the positions of all vertices that the canvas draws, in drawing order.
std::vector<Vector3> Drawn(const Canvas& canvas) {
    std::vector<Vector3> points;
    for (const auto& chunk : canvas.Drawing().Chunks()) {
        if (chunk->nestedCanvas) std::ranges::copy(Drawn(*chunk->nestedCanvas), std::back_inserter(points));
        for (const uint32_t index : chunk->mesh.indices) {
            const Vector3 point = chunk->mesh.vertices[index].position;
            points.push_back(canvas.Rectangle().WorldMatrix().TransformPoint(point));
        }
    }
    return points;
}

}  // namespace

/// After each change of the hierarchy, a canvas must draw the same as if it had been built anew.
TEST_F(Canvases, FollowEveryChangeOfTheHierarchy) {
    std::mt19937 random(7);
    const auto below = [&](size_t count) { return static_cast<int>(random() % count); };
    const auto texture = Asset<Texture>::Make(2, 2);
    SceneObject* top = Box("Top", canvas, {0, 0, 400, 300});
    std::vector<Ref<SceneObject>> objects{top};
    for (int step = 0; step < 400; ++step) {
        std::erase_if(objects, [](const auto& object) { return !object; });
        SceneObject& object = *objects[random() % objects.size()];
        SceneObject& other = *objects[random() % objects.size()];
        switch (const int change = below(12)) {
            case 0:
                object.SetActive(!object.Active());
                break;
            case 1:
                if (&object != top && below(3) == 0) object.Destroy();
                break;
            case 2:
                if (&object != top && !other.IsWithin(object)) object.SetParent(&other);
                break;
            case 3:
                object.SetSiblingIndex(random() % 5);
                break;
            case 4:
            case 5:
            case 6: {
                auto* part = change == 4   ? static_cast<CanvasPart*>(object.GetOrAddComponent<Canvas>())
                             : change == 5 ? static_cast<CanvasPart*>(object.GetOrAddComponent<Clip>())
                                           : object.GetOrAddComponent<CanvasGroup>();
                part->SetEnabled(below(2));
                break;
            }
            case 7:
                object.Transform().SetLocalPosition({static_cast<float>(below(200)), 10, 0});
                break;
            default:
                if (objects.size() > 60) break;
                const Rectangle place{static_cast<float>(below(99)), static_cast<float>(below(99)), 80, 60};
                Image* image = Coloured(&object, place, red);
                if (below(3) == 0) image->SetSprite(Sprite::Of(texture));
                objects.push_back(&image->Owner());
        }
        app->RunFrame();
        Canvas& whole = *canvas->GetComponent<Canvas>();
        const std::vector<Vector3> seen = Drawn(whole);
        canvas->SetActive(false);
        canvas->SetActive(true);
        app->RunFrame();
        ASSERT_EQ(seen, Drawn(whole)) << "after step " << step;
    }
}

namespace {

/// Requests another rebuild each time it's rebuilt, as a blinking caret does.
class Restless : public Component, public CanvasElement {
public:
    std::vector<RebuildStage> stages;
    void Rebuild(RebuildStage stage) override {
        stages.push_back(stage);
        RebuildQueue::Register(this);
    }
};

}  // namespace

TEST_F(Canvases, RebuildInStagesAndOnlyOnceAFrame) {
    const auto restless = SceneObject::Create("Restless")->AddComponent<Restless>();
    RebuildQueue::Register(restless.Get());
    RebuildQueue::Register(restless.Get());
    for (int frame = 0; frame < 3; ++frame) {
        restless->stages.clear();
        app->RunFrame();
        EXPECT_THAT(restless->stages,
                    testing::ElementsAre(RebuildStage::PreRender, RebuildStage::LatePreRender));
    }
    restless->Owner().Destroy();
    app->RunFrame();
    EXPECT_TRUE(RebuildQueue::Empty());
}
