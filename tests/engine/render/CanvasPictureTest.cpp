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
        left = AddHalf<RawImage>(/*x=*/-100);
        left->SetPicture(texture);
        AddHalf<Image>(/*x=*/100)->SetColour(Blue);
    }
    /// Adds a widget that is half as wide as the canvas. `x`: its centre.
    template <typename T>
    T* AddHalf(float x) {
        SceneObject* box = SceneObject::Create("Half", &canvas->Owner(), true);
        RectangleTransform::Of(*box)->SetSizeDelta({200, 400});
        RectangleTransform::Of(*box)->SetAnchoredPosition({x, 0});
        return box->AddComponent<T>();
    }
    /// Runs a frame, and returns the colours to the left and right of the picture's middle: "red blue".
    std::string RunFrameAndSeeHalves() {
        app.RunFrame();
        return DrawnColours({{-0.2f, 0}, {0.2f, 0}});
    }

    Asset<Texture> texture = Asset<Texture>::Make(1, 1);
    Canvas* canvas;
    RawImage* left;
};

TEST_F(CanvasPicture, CanvasInFrontIsDrawnOverNearerObjects) {
    // The left half of the canvas is red, the right half is blue. A green square is nearer.
    Put(Quad(), Plain(Green));
    EXPECT_EQ(RunFrameAndSeeHalves(), "green green");

    canvas->Sheets().inFront = true;
    EXPECT_EQ(RunFrameAndSeeHalves(), "red blue");
}

TEST_F(CanvasPicture, FirstPictureAfterAResizeHasTheNewLayout) {
    // The canvas covers the window. Its red and its blue half meet in the middle.
    canvas->SetMode(CanvasMode::ScreenOverlay);
    EXPECT_EQ(RunFrameAndSeeHalves(), "red blue");

    Settings::Get().width = 128;  // twice as wide
    EXPECT_EQ(RunFrameAndSeeHalves(), "red blue");
}

TEST_F(CanvasPicture, DashThinnerThanAPixelIsVisibleAtEveryHeight) {
    // The dash is the only thing that contains red.
    left->SetColour(Colour::Black());
    Label* dash = AddHalf<Label>(/*x=*/0);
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

        float redInMiddleColumn = 0;
        for (int y = 0; y < 64; ++y) redInMiddleColumn += picture->GetPixel(32, y).r;
        EXPECT_GT(redInMiddleColumn, 0.3f) << "moved by " << offset << " pixels";
    }
}

TEST_F(CanvasPicture, DestroyedTextureIsDrawnBlack) {
    // The left half shows a red texture, the right half is plain blue.
    EXPECT_EQ(RunFrameAndSeeHalves(), "red blue");

    texture.Destroy();
    EXPECT_EQ(RunFrameAndSeeHalves(), "black blue");
    left->SetColour(Green);
    EXPECT_EQ(RunFrameAndSeeHalves(), "black blue") << "black times green is black";

    Put(Quad(), Plain(Green));
    EXPECT_EQ(RunFrameAndSeeHalves(), "green green") << "a nearer object hides the canvas";
}

}  // namespace engine::test
