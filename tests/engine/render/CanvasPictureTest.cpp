#include "engine/render/SheetStack.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Label.h"
#include "tests/engine/render/Stage.h"

namespace engine::test {

using namespace ui;

/// A canvas in the world: its left half a red texture, its right half plain blue.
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
    template <typename T>
    T* Half(float x) {
        SceneObject* box = SceneObject::Create("Half", &canvas->Owner(), true);
        RectangleTransform::Of(*box)->SetSizeDelta({200, 400});
        RectangleTransform::Of(*box)->SetAnchoredPosition({x, 0});
        return box->AddComponent<T>();
    }
    std::string Halves() {
        app.RunFrame();
        return {Seen(-0.2f), Seen(0.2f)};
    }

    Asset<Texture> texture = Asset<Texture>::Make(1, 1);
    Canvas* canvas;
    RawImage* left;
};

TEST_F(CanvasPicture, NothingHidesOneInFront) {
    Put(Quad(), Plain(Green));
    EXPECT_EQ(Halves(), "gg");
    canvas->Sheets().inFront = true;
    EXPECT_EQ(Halves(), "rb");
}

TEST_F(CanvasPicture, TheFirstOneOfANewSizeIsLaidOutForIt) {
    canvas->SetMode(CanvasMode::ScreenOverlay);
    EXPECT_EQ(Halves(), "rb");
    Settings::Get().width = 128;
    EXPECT_EQ(Halves(), "rb");
}

/// A dash that is less than a pixel high must be visible at every position between two rows of pixels.
TEST_F(CanvasPicture, KeepsThinStrokes) {
    left->SetColour(Colour::Black());
    Label* dash = Half<Label>(0);
    dash->SetText("—");
    dash->SetFontSize(60);
    dash->SetAlignment(TextAlignment::MiddleCentre);
    dash->SetColour(Red);
    const float pixel = 6.0f / 64;
    for (float offset = 0; offset < 1; offset += 0.1f) {
        canvas->Transform().SetPosition({0, offset * pixel, 3});
        app.RunFrame();
        const auto picture = render::TakeScreenshot();
        float ink = 0;
        for (int y = 0; y < 64; ++y) ink += picture->GetPixel(32, y).r;
        EXPECT_GT(ink, 0.3f) << offset;
    }
}

TEST_F(CanvasPicture, IsHiddenByThingsElseAndShowsNoTextureThatHasGone) {
    EXPECT_EQ(Halves(), "rb");
    texture.Destroy();
    EXPECT_EQ(Halves(), "kb");
    left->SetColour(Green);
    EXPECT_EQ(Halves(), "kb");
    Put(Quad(), Plain(Green));
    EXPECT_EQ(Halves(), "gg");
}

}  // namespace engine::test
