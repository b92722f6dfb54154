#include "engine/render/SheetStack.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Label.h"
#include "tests/engine/render/Stage.h"

namespace engine::test {

using namespace ui;

/// A canvas in the world, 3 units in front of the camera. Its left half shows a red texture, its right half
/// is plain blue.
class CanvasPicture : public Stage {
protected:
    CanvasPicture() {
        ui::Start(app);
        camera->Owner().SetTag("MainCamera");
        texture->SetPixels(0, 0, 1, 1, std::vector{Red});
        SceneObject* object = SceneObject::Create("Canvas", nullptr, true);
        canvas = object->AddComponent<Canvas>();
        canvas->SetMode(CanvasMode::World);
        object->Transform().SetPosition({0, 0, 3});
        object->Transform().SetLocalScale({0.01f, 0.01f, 0.01f});
        left = Half<RawImage>(-100);
        left->SetPicture(texture);
        Half<Image>(100)->SetColour(Blue);
    }
    /// Adds a widget that is half as wide as the canvas. `x`: its centre.
    template <typename T>
    T* Half(float x) {
        SceneObject* box = SceneObject::Create("Half", &canvas->Owner(), true);
        RectangleTransform::Of(*box)->SetSizeDelta({200, 400});
        RectangleTransform::Of(*box)->SetAnchoredPosition({x, 0});
        return box->AddComponent<T>();
    }
    /// Runs a frame, and returns the colours of the left and the right half, for example "rb".
    std::string RunFrameAndSeeHalves() {
        app.RunFrame();
        return {Seen(-0.2f), Seen(0.2f)};
    }

    Asset<Texture> texture = Asset<Texture>::Make(1, 1);
    Canvas* canvas;
    RawImage* left;
};

TEST_F(CanvasPicture, CanvasInFrontIsDrawnOverNearerObjects) {
    Put(Quad(), Plain(Green));
    EXPECT_EQ(RunFrameAndSeeHalves(), "gg");

    canvas->Sheets().inFront = true;
    EXPECT_EQ(RunFrameAndSeeHalves(), "rb");
}

TEST_F(CanvasPicture, FirstPictureAfterAResizeHasTheNewLayout) {
    // On the screen, the canvas always has the size of the window.
    canvas->SetMode(CanvasMode::ScreenOverlay);
    EXPECT_EQ(RunFrameAndSeeHalves(), "rb");

    // Twice as wide as before
    Settings::Get().width = 128;
    EXPECT_EQ(RunFrameAndSeeHalves(), "rb");
}

TEST_F(CanvasPicture, DashThinnerThanAPixelIsVisibleAtEveryHeight) {
    left->SetColour(Colour::Black());
    Label* dash = Half<Label>(0);
    dash->SetText("—");
    dash->SetFontSize(60);
    dash->SetAlignment(TextAlignment::MiddleCentre);
    dash->SetColour(Red);

    // Move the canvas up by a tenth of a pixel at a time. At its distance, 64 pixels are 6 units high.
    const float pixel = 6.0f / 64;
    for (float offset = 0; offset < 1; offset += 0.1f) {
        canvas->Transform().SetPosition({0, offset * pixel, 3});
        app.RunFrame();
        const auto picture = render::TakeScreenshot();

        // Add up the red in the column through the middle of the dash.
        float ink = 0;
        for (int y = 0; y < 64; ++y) ink += picture->GetPixel(32, y).r;
        EXPECT_GT(ink, 0.3f) << "moved by " << offset << " pixels";
    }
}

TEST_F(CanvasPicture, DestroyedTextureIsDrawnBlack) {
    EXPECT_EQ(RunFrameAndSeeHalves(), "rb");

    texture.Destroy();
    EXPECT_EQ(RunFrameAndSeeHalves(), "kb");
    left->SetColour(Green);  // is multiplied with the black
    EXPECT_EQ(RunFrameAndSeeHalves(), "kb");

    // A nearer object still hides both halves.
    Put(Quad(), Plain(Green));
    EXPECT_EQ(RunFrameAndSeeHalves(), "gg");
}

}  // namespace engine::test
