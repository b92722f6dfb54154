#include "engine/ui/CanvasDrawing.h"

#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Selectable.h"
#include "tests/engine/ui/Painter.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;
using namespace engine::ui;

class Canvases : public UiStage {
protected:
    Image* Coloured(SceneObject* parent, const Rectangle& place, Colour colour) {
        Image* image = Box("Image", parent, place)->AddComponent<Image>();
        image->SetColour(colour);
        return image;
    }
    /// What a frame leaves at a place on the screen.
    Colour Pixel(int x, int y) {
        app->Step();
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

    // Canvases lie over each other by their order.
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
    // Moved out of sight it draws nothing at all.
    image->Rectangle().SetAnchoredPosition({60, 0});
    app->Step();
    EXPECT_TRUE(canvas->GetComponent<Canvas>()->Drawing().Chunks()[0].mesh.Empty());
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
        app->Step();
        app->Step();
        const auto& chunk = canvas->GetComponent<Canvas>()->Drawing().Chunks()[0];
        const Matrix& place = RectangleTransform::Of(*canvas)->WorldMatrix();
        ASSERT_FALSE(chunk.mesh.Empty());
        for (const CanvasVertex& vertex : chunk.mesh.vertices) {
            // Glyphs were drawn for just these pixels.
            const Vector3 pixel = place.Point(vertex.position);
            EXPECT_NEAR(pixel.x, std::round(pixel.x), 0.01f);
            EXPECT_NEAR(pixel.y, std::round(pixel.y), 0.01f);
        }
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

TEST_F(Canvases, DoNothingWhenNothingChanges) {
    std::vector<Label*> labels;
    for (int i = 0; i < 500; ++i) {
        labels.push_back(Add<Label>("Label", {0, static_cast<float>(i % 20) * 15, 90, 15}));
        labels.back()->SetText("第 " + std::to_string(i) + " 行");
    }
    labels[3]->Owner().AddComponent<Button>()->Select();
    input.MoveMouse({45, 50});
    for (int i = 0; i < 20; ++i) app->Step();
    const auto counts = [] {
        return std::tuple(CanvasDrawing::BuildCount(), TextLayout::ShapeCount(), Layout::RunCount());
    };
    const auto [built, shaped, laidOut] = counts();
    const int allocations = AllocationCount();
    for (int i = 0; i < 10; ++i) app->Step();
    EXPECT_EQ(AllocationCount(), allocations);
    EXPECT_EQ(counts(), std::tuple(built, shaped, laidOut));
    labels[250]->SetText("changed");
    app->Step();
    EXPECT_EQ(counts(), std::tuple(built + 1, shaped + 1, laidOut));
}

namespace {

/// Wants to be drawn again each time it is drawn, as a blinking caret does.
class Restless : public Component, public CanvasElement {
public:
    std::vector<RebuildStage> stages;
    void Rebuild(RebuildStage stage) override {
        stages.push_back(stage);
        CanvasRebuild::Register(this);
    }
};

}  // namespace

TEST_F(Canvases, RebuildInStagesAndOnlyOnceAFrame) {
    auto* restless = SceneObject::Create("Restless")->AddComponent<Restless>();
    CanvasRebuild::Register(restless);
    CanvasRebuild::Register(restless);
    for (int frame = 0; frame < 3; ++frame) {
        restless->stages.clear();
        app->Step();
        EXPECT_THAT(restless->stages,
                    testing::ElementsAre(RebuildStage::PreRender, RebuildStage::LatePreRender));
    }
    restless->Owner().Destroy();
    app->Step();
    EXPECT_TRUE(CanvasRebuild::Idle());
}
