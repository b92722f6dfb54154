#include "engine/ui/CanvasDrawing.h"

#include <functional>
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

/// Each test starts with an empty canvas that covers the whole screen, 400 x 300 pixels. Positions are
/// counted from the lower left corner. The screen is black where nothing is drawn.
class Canvases : public UiStage {
protected:
    Image* AddImage(SceneObject* parent, const Rectangle& place, Colour colour) {
        const auto image = Box("Image", parent, place)->AddComponent<Image>();
        image->SetColour(colour);
        return image;
    }
    /// Creates a canvas in addition to `canvas`.
    static Canvas& CreateCanvas(CanvasMode mode, SceneObject* parent = nullptr) {
        Canvas& created = *SceneObject::Create("Canvas", parent, /*rectangle=*/true)->AddComponent<Canvas>();
        created.SetMode(mode);
        return created;
    }
    void RunFrames(int count) {
        for (int i = 0; i < count; ++i) app->RunFrame();
    }
    Colour RunFrameAndReadPixel(int x, int y) {
        app->RunFrame();
        Painter painter(400, 300, Colour::Black());
        painter.PaintCanvases();
        return painter.At(x, y);
    }
    /// Calls `change` between two frames. Returns how many parts of canvases were rebuilt for it.
    uint64_t CountBuildsAfter(const std::function<void()>& change) {
        app->RunFrame();
        const uint64_t before = CanvasDrawing::BuildCount();
        change();
        app->RunFrame();
        return CanvasDrawing::BuildCount() - before;
    }

    const Colour red{1, 0, 0, 1}, green{0, 1, 0, 1}, blue{0, 0, 1, 1};
};

TEST_F(Canvases, ChildrenCoverParentsAndLaterSiblingsCoverEarlierOnes) {
    Image* first = AddImage(canvas, {0, 0, 100, 100}, red);
    AddImage(&first->Owner(), {0, 0, 60, 60}, green);
    Image* last = AddImage(canvas, {50, 0, 100, 100}, blue);
    EXPECT_EQ(RunFrameAndReadPixel(20, 20), green);  // the child covers its parent
    EXPECT_EQ(RunFrameAndReadPixel(55, 20), blue);   // all three are here
    EXPECT_EQ(RunFrameAndReadPixel(20, 80), red);    // only the parent is here

    // The blue image moves behind the others.
    last->Owner().SetSiblingIndex(0);
    EXPECT_EQ(RunFrameAndReadPixel(55, 20), green);

    // Hiding the red image hides its green child, too.
    first->Owner().SetActive(false);
    EXPECT_EQ(RunFrameAndReadPixel(55, 20), blue);
}

TEST_F(Canvases, CanvasWithHigherSortingOrderCoversOthers) {
    Canvas& other = CreateCanvas(CanvasMode::ScreenOverlay);
    AddImage(canvas, {0, 0, 100, 100}, blue);
    AddImage(&other.Owner(), {0, 0, 100, 100}, red);
    other.SetSortingOrder(1);
    EXPECT_EQ(RunFrameAndReadPixel(50, 50), red);

    canvas->GetComponent<Canvas>()->SetSortingOrder(2);
    EXPECT_EQ(RunFrameAndReadPixel(50, 50), blue);
}

TEST_F(Canvases, ClipHidesWhatIsOutsideIt) {
    SceneObject* view = Box("View", canvas, {100, 100, 50, 50});
    view->AddComponent<Clip>();
    // On the screen, the image reaches from (80, 80) to (280, 120).
    Image* image = AddImage(view, {-20, -20, 200, 40}, red);
    EXPECT_EQ(RunFrameAndReadPixel(99, 110), Colour::Black());  // left of the clip
    EXPECT_EQ(RunFrameAndReadPixel(100, 110), red);
    EXPECT_EQ(RunFrameAndReadPixel(149, 119), red);
    EXPECT_EQ(RunFrameAndReadPixel(150, 119), Colour::Black());  // right of the clip
    EXPECT_EQ(RunFrameAndReadPixel(120, 120), Colour::Black());  // in the clip, but above the image

    // When the image is completely outside the clip, nothing is drawn.
    image->Rectangle().SetAnchoredPosition({60, 0});
    app->RunFrame();
    EXPECT_TRUE(canvas->GetComponent<Canvas>()->Drawing().Chunks()[0]->mesh.Empty());
}

TEST_F(Canvases, OpacitiesOfNestedGroupsAreMultiplied) {
    SceneObject* outer = Box("Outer", canvas, {0, 0, 100, 100});
    outer->AddComponent<CanvasGroup>()->SetAlpha(0.5f);
    SceneObject* inner = Box("Inner", outer, {0, 0, 100, 100});
    AddImage(inner, {0, 0, 100, 100}, red);
    EXPECT_NEAR(RunFrameAndReadPixel(5, 5).r, 0.5f, 0.01f);

    inner->AddComponent<CanvasGroup>()->SetAlpha(0.5f);
    EXPECT_NEAR(RunFrameAndReadPixel(5, 5).r, 0.25f, 0.01f);
}

TEST_F(Canvases, GlyphsLieOnWholePixelsAtEveryScale) {
    auto* label = Add<Label>("Text", {0, 0, 300, 100});
    label->SetText("晚霞 H");
    // Glyphs would be blurred if their corners were between two pixels.
    for (const float scale : {0.5f, 1.0f, 1.7f}) {
        canvas->GetComponent<Canvas>()->SetScaleFactor(scale);
        RunFrames(2);

        const CanvasChunk& chunk = *canvas->GetComponent<Canvas>()->Drawing().Chunks()[0];
        const Matrix& place = RectangleTransform::Of(*canvas)->WorldMatrix();
        ASSERT_FALSE(chunk.mesh.Empty());
        for (const CanvasVertex& vertex : chunk.mesh.vertices) {
            const Vector3 pixel = place.TransformPoint(vertex.position);
            EXPECT_NEAR(pixel.x, std::round(pixel.x), 0.01f);
            EXPECT_NEAR(pixel.y, std::round(pixel.y), 0.01f);
        }
    }
}

TEST_F(Canvases, RoundedImageHasNoGapInItsMiddleAtScalesCloseToOne) {
    Image* image = AddImage(canvas, {0, 0, 200, 200}, red);
    image->SetShape("card");  // has round corners
    for (const float scale : {0.999f, 1.001f}) {
        canvas->GetComponent<Canvas>()->SetScaleFactor(scale);
        EXPECT_NEAR(RunFrameAndReadPixel(100, 100).r, 1, 0.01f) << "scale " << scale;
    }
}

TEST_F(Canvases, RendererDrawsGivenMeshUntilCleared) {
    auto* renderer = Add<CanvasRenderer>("Mesh", {10, 10, 50, 50});
    VertexBuilder builder;
    builder.AddQuad({0, 0, 20, 20}, PackColour(green));  // on the screen, from (10, 10) to (30, 30)
    renderer->SetMesh(builder.Mesh());
    EXPECT_EQ(RunFrameAndReadPixel(15, 15), green);

    // The texture makes the mesh half as bright, and the tint makes it half transparent.
    auto grey = Asset<Texture>::Make(1, 1);
    grey->SetPixel(0, 0, {0.5f, 0.5f, 0.5f, 1});
    renderer->SetTexture(grey);
    renderer->SetTint({1, 1, 1, 0.5f});
    EXPECT_NEAR(RunFrameAndReadPixel(15, 15).g, 0.25f, 0.01f);

    renderer->Clear();
    EXPECT_EQ(RunFrameAndReadPixel(15, 15), Colour::Black());
}

TEST_F(Canvases, SlicedSpriteKeepsWidthOfItsBorders) {
    // The sprite has a red border on the left and a blue one at the top. The rest is green.
    auto texture = Asset<Texture>::Make(4, 4);
    texture->filter = TextureFilter::Point;
    for (int i = 0; i < 16; ++i)
        texture->SetPixel(i % 4, i / 4, i % 4 == 0 ? red : i / 4 == 3 ? blue : green);
    Asset<Sprite> sprite = Sprite::Of(texture);
    sprite->border = {1, 0, 0, 1};  // in texels: left, bottom, right, top
    sprite->texelsPerUnit = 0.1f;   // so each border is 10 pixels wide

    Image* image = AddImage(canvas, {0, 0, 100, 50}, Colour::White());
    image->SetSprite(sprite);
    image->SetImageType(ImageType::Sliced);
    EXPECT_EQ(RunFrameAndReadPixel(4, 20), red);
    EXPECT_EQ(RunFrameAndReadPixel(50, 45), blue);
    EXPECT_EQ(RunFrameAndReadPixel(90, 30), green);

    image->SetFillAmount(0.5f);  // from the left
    EXPECT_EQ(RunFrameAndReadPixel(40, 30), green);
    EXPECT_EQ(RunFrameAndReadPixel(60, 30), Colour::Black());
}

TEST_F(Canvases, RawImageShowsPartOfTextureThatUvRectSelects) {
    auto texture = Asset<Texture>::Make(16, 16);
    const auto fillQuarter = [&](int x, int y, Colour colour) {
        texture->SetPixels(x, y, 8, 8, std::vector(64, colour));
    };
    fillQuarter(0, 8, blue);             // upper left
    fillQuarter(8, 8, Colour::White());  // upper right
    fillQuarter(0, 0, red);              // lower left
    fillQuarter(8, 0, green);            // lower right
    auto* image = Add<RawImage>("Film", {0, 0, 100, 100});
    image->SetPicture(texture);
    // Returns the colours of the image's quarters, in the same order.
    const auto readQuarters = [&] {
        return std::vector{RunFrameAndReadPixel(25, 75), RunFrameAndReadPixel(75, 75),
                           RunFrameAndReadPixel(25, 25), RunFrameAndReadPixel(75, 25)};
    };
    EXPECT_EQ(readQuarters(), (std::vector{blue, Colour::White(), red, green}));

    // A negative height turns the picture upside down.
    image->SetUvRect({0, 1, 1, -1});
    EXPECT_EQ(readQuarters(), (std::vector{red, green, blue, Colour::White()}));

    // The texture's lower right quarter fills the whole image.
    image->SetUvRect({0.5f, 0, 0.5f, 0.5f});
    EXPECT_EQ(readQuarters(), (std::vector{green, green, green, green}));
}

TEST_F(Canvases, OnlyChangedTextCausesWork) {
    std::vector<Label*> labels;
    for (int i = 0; i < 500; ++i) {
        labels.push_back(Add<Label>("Label", {0, static_cast<float>(i % 20) * 15, 90, 15}));
        labels.back()->SetText("第 " + std::to_string(i) + " 行");
    }
    labels[3]->Owner().AddComponent<Button>()->Select();
    input.MoveMouse({45, 50});
    RunFrames(20);  // until the button has changed its colour

    // Without changes, frames rebuild nothing and allocate no memory.
    const auto readCounts = [] {
        return std::tuple(CanvasDrawing::BuildCount(), TextLayout::ShapeCount(), Layout::ArrangeCount());
    };
    const auto [built, shaped, laidOut] = readCounts();
    const size_t allocations = Allocations();
    RunFrames(10);
    EXPECT_EQ(Allocations(), allocations);
    EXPECT_EQ(readCounts(), std::tuple(built, shaped, laidOut));

    // A text that changes is shaped once, and rebuilds one part of the canvas.
    labels[250]->SetText("changed");
    app->RunFrame();
    EXPECT_EQ(readCounts(), std::tuple(built + 1, shaped + 1, laidOut));
}

TEST_F(Canvases, ChangeRebuildsOnlyPartsAroundIt) {
    for (int i = 0; i < 500; ++i)
        Add<Label>("Label", {0, 0, 90, 15})->SetText("第 " + std::to_string(i) + " 行");
    SceneObject* inner = Box("Inner", canvas, {200, 0, 100, 100});
    inner->AddComponent<Canvas>();
    Image* innerImage = AddImage(inner, {0, 0, 50, 50}, green);
    Image* outerImage = AddImage(canvas, {250, 0, 20, 20}, red);
    EXPECT_EQ(RunFrameAndReadPixel(225, 20), green);
    EXPECT_EQ(RunFrameAndReadPixel(255, 10), red);

    EXPECT_LE(CountBuildsAfter([&] { outerImage->Owner().SetActive(false); }), 2u);
    EXPECT_LE(CountBuildsAfter([&] { outerImage->Owner().SetActive(true); }), 2u);
    EXPECT_EQ(CountBuildsAfter([&] { innerImage->SetColour(blue); }), 1u);

    // A canvas that moves by whole pixels isn't rebuilt.
    const auto moveInner = [&] { RectangleTransform::Of(*inner)->SetAnchoredPosition({100, 100}); };
    EXPECT_EQ(CountBuildsAfter(moveInner), 0u);
    EXPECT_EQ(RunFrameAndReadPixel(105, 105), blue);
    EXPECT_EQ(RunFrameAndReadPixel(225, 20), Colour::Black());  // where the image was before

    // Without a canvas of its own, the image stays visible on the outer one.
    inner->GetComponent<Canvas>()->SetEnabled(false);
    EXPECT_EQ(RunFrameAndReadPixel(105, 105), blue);
}

TEST_F(Canvases, CanvasesInWorldMoveWithoutRebuildUntilCameraComesClose) {
    const auto camera = SceneObject::Create("Camera")->AddComponent<Camera>();
    camera->Owner().SetTag("MainCamera");
    std::vector<Canvas*> names;  // five metres in front of the camera
    for (int i = 0; i < 20; ++i) {
        Canvas& name = CreateCanvas(CanvasMode::World, /*parent=*/i % 2 ? canvas : nullptr);
        name.Transform().SetPositionAndRotation({0, 0, 5}, {});
        name.Transform().SetLocalScale(Vector3::One() * 0.01f);
        Box("Text", &name.Owner(), {0, 0, 100, 20})->AddComponent<Label>()->SetText("朋友");
        names.push_back(&name);
    }
    RunFrames(3);
    // Canvases in the world aren't nested, even if their parent is a canvas. The first root is `canvas`.
    EXPECT_EQ(Canvas::Roots().size(), 1u + 20);

    const uint64_t built = CanvasDrawing::BuildCount();
    const size_t allocations = Allocations();
    for (int i = 0; i < 10; ++i) {
        for (Canvas* name : names) name->Transform().SetPosition({static_cast<float>(i) * 0.1f, 0, 5});
        camera->Transform().SetPosition({0, static_cast<float>(i) * 0.1f, 0});
        app->RunFrame();
    }
    EXPECT_EQ(CanvasDrawing::BuildCount(), built);
    EXPECT_EQ(Allocations(), allocations);

    // From one metre away, the texts need more pixels.
    camera->Transform().SetPosition({0, 0, 4});
    app->RunFrame();
    EXPECT_GT(CanvasDrawing::BuildCount(), built);
}

TEST_F(Canvases, CanvasInWorldIsNotRebuiltWhileThereIsNoCamera) {
    Canvas& sign = CreateCanvas(CanvasMode::World);
    Box("Text", &sign.Owner(), {0, 0, 100, 20})->AddComponent<Label>()->SetText("Hello");
    RunFrames(3);

    const uint64_t built = CanvasDrawing::BuildCount();
    app->RunFrame();
    EXPECT_EQ(CanvasDrawing::BuildCount(), built);
}

TEST_F(Canvases, TextLooksTheSameAfterAtlasOfGlyphsHasGrown) {
    auto* label = Add<Label>("Text", {0, 0, 100, 50});
    label->SetFontSize(40);
    label->SetText("国");
    const auto measureBrightness = [&] {
        Painter painter(400, 300, Colour::Black());
        painter.PaintCanvases();
        float sum = 0;
        for (int i = 0; i < 50 * 50; ++i) sum += painter.At(i % 50, i / 50).r;
        return sum;
    };
    app->RunFrame();
    const float brightnessBefore = measureBrightness();
    EXPECT_GT(brightnessBefore, 100);  // the text is visible

    // Fill the atlas with glyphs of other sizes, until it has to grow or to start anew.
    const float size = Atlas::Shared().Size();
    const uint32_t generation = Atlas::Shared().Generation();
    SceneObject* elsewhere = &CreateCanvas(CanvasMode::ScreenOverlay).Owner();
    for (int i = 0; Atlas::Shared().Size() == size && Atlas::Shared().Generation() == generation; ++i) {
        const auto other = Box("Other", elsewhere, {200, 0, 100, 50})->AddComponent<Label>();
        other->SetFontSize(static_cast<float>(200 + i));
        other->SetText("国");
        app->RunFrame();
    }
    EXPECT_EQ(measureBrightness(), brightnessBefore);
}

namespace {

/// Returns the positions of all vertices that the canvas draws, in drawing order.
std::vector<Vector3> ListDrawnVertices(const Canvas& canvas) {
    std::vector<Vector3> points;
    for (const auto& chunk : canvas.Drawing().Chunks()) {
        if (chunk->nestedCanvas)
            std::ranges::copy(ListDrawnVertices(*chunk->nestedCanvas), std::back_inserter(points));
        for (const uint32_t index : chunk->mesh.indices) {
            const Vector3 point = chunk->mesh.vertices[index].position;
            points.push_back(canvas.Rectangle().WorldMatrix().TransformPoint(point));
        }
    }
    return points;
}

}  // namespace

TEST_F(Canvases, CanvasDrawsTheSameAfterEachRandomChangeAsWhenBuiltAnew) {
    std::mt19937 random(7);
    const auto randomBelow = [&](size_t limit) { return static_cast<int>(random() % limit); };
    const auto texture = Asset<Texture>::Make(2, 2);
    SceneObject* top = Box("Top", canvas, {0, 0, 400, 300});
    std::vector<Ref<SceneObject>> objects{top};
    for (int step = 0; step < 400; ++step) {
        // Change one of the objects at random.
        std::erase_if(objects, [](const auto& object) { return !object; });
        SceneObject& object = *objects[randomBelow(objects.size())];
        SceneObject& other = *objects[randomBelow(objects.size())];
        switch (const int change = randomBelow(12)) {
            case 0:
                object.SetActive(!object.Active());
                break;
            case 1:
                if (&object != top && randomBelow(3) == 0) object.Destroy();
                break;
            case 2:
                if (&object != top && !other.IsWithin(object)) object.SetParent(&other);
                break;
            case 3:
                object.SetSiblingIndex(randomBelow(5));
                break;
            case 4:
            case 5:
            case 6: {
                // Enable or disable a canvas, a clip or a group on the object.
                auto* part = change == 4   ? static_cast<CanvasPart*>(object.GetOrAddComponent<Canvas>())
                             : change == 5 ? static_cast<CanvasPart*>(object.GetOrAddComponent<Clip>())
                                           : object.GetOrAddComponent<CanvasGroup>();
                part->SetEnabled(randomBelow(2));
                break;
            }
            case 7:
                object.Transform().SetLocalPosition({static_cast<float>(randomBelow(200)), 10, 0});
                break;
            default:
                // Add an image below the object.
                if (objects.size() > 60) break;
                const Rectangle place{static_cast<float>(randomBelow(99)),
                                      static_cast<float>(randomBelow(99)), 80, 60};
                Image* image = AddImage(&object, place, red);
                if (randomBelow(3) == 0) image->SetSprite(Sprite::Of(texture));
                objects.push_back(&image->Owner());
        }
        app->RunFrame();
        Canvas& whole = *canvas->GetComponent<Canvas>();
        const std::vector<Vector3> drawnAfterChange = ListDrawnVertices(whole);

        canvas->SetActive(false);
        canvas->SetActive(true);  // builds it anew
        app->RunFrame();
        ASSERT_EQ(drawnAfterChange, ListDrawnVertices(whole)) << "after step " << step;
    }
}

namespace {

/// Requests another rebuild each time it's rebuilt, as a blinking caret does.
class RestlessElement : public Component, public CanvasElement {
public:
    std::vector<RebuildStage> stages;
    void Rebuild(RebuildStage stage) override {
        stages.push_back(stage);
        RebuildQueue::Register(this);
    }
};

}  // namespace

TEST_F(Canvases, RegisteredElementIsRebuiltOncePerStageInEachFrame) {
    // This element registers again whenever it's rebuilt.
    const auto element = SceneObject::Create("Restless")->AddComponent<RestlessElement>();
    RebuildQueue::Register(element.Get());
    RebuildQueue::Register(element.Get());  // has no further effect
    for (int frame = 0; frame < 3; ++frame) {
        element->stages.clear();
        app->RunFrame();
        EXPECT_THAT(element->stages,
                    testing::ElementsAre(RebuildStage::PreRender, RebuildStage::LatePreRender));
    }

    element->Owner().Destroy();  // which takes the element out of the queue
    app->RunFrame();
    EXPECT_TRUE(RebuildQueue::Empty());
}
