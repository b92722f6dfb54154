#include "client/avatar/shaders/PiplineShaderMngr.h"
#include "client/player/camera/TransparentControl.h"
#include "engine/assets/Content.h"
#include "engine/physics/Physics.h"
#include "outside/looks/LookGenerator.h"
#include "session/figure/Figure.h"
#include "tests/engine/render/Stage.h"
#include "tests/session/FigureTables.h"

namespace Hotfix {

using engine::SceneObject;
using Telvo::RenderPipelines::PiplineShaderMngr;
using Telvo::Zuzi::QEL::MetaCore::TransparentControl;

/// A person whose skin, hair and clothes are all red, in front of a black background.
class FigurePictureTest : public Stage {
protected:
    FigurePictureTest() {
        engine::assets::Start(app);
        engine::physics::Start(app);
        engine::animation::Start(app);
        LoadFigureTables(app);
        const auto person =
            outside::looks::LookGenerator({BUILD_FOLDER "/content/assets"}).MakePerson(1, true);
        figure = SceneObject::Create("Somebody")->AddComponent<Figure>();
        figure->woman = true;
        figure->equipment = person.Equipment();
        figure->surfaceEx = person.Surface();
        figure->Transform().SetPosition({0, -0.9f, 1.3f});
        EXPECT_TRUE(app.RunUntil([this] { return figure->IsDressed() && PiplineShaderMngr::UrpShader; }));
        Colours colours;
        for (const auto& [material, colour] : person.colours) colours[material] = Red;
        figure->SetColours(colours);
        // Stop the animation, so that the pose never changes.
        figure->Animator()->speed = 0;
        figure->Animator()->Play("idle");
    }
    ~FigurePictureTest() override {
        PiplineShaderMngr::FadeShader = PiplineShaderMngr::UrpShader = PiplineShaderMngr::StandardShader =
            nullptr;
        ForgetFigureTables();
    }

    /// Draws a frame and returns the amount of red in it. Other colours fail the test.
    float DrawAndMeasureRed() {
        app.RunFrame();
        const auto picture = engine::render::TakeScreenshot();
        engine::Vector3 sum;
        for (int y = 0; y < picture->Height(); ++y) {
            for (int x = 0; x < picture->Width(); ++x) {
                const engine::Colour pixel = picture->GetPixel(x, y);
                sum += {pixel.r, pixel.g, pixel.b};
            }
        }
        EXPECT_GT(sum.x, 3 * std::max(sum.y, sum.z));
        return sum.x;
    }

    engine::Ref<Figure> figure;
};

TEST_F(FigurePictureTest, FadedFigureKeepsItsColours) {
    const float usual = DrawAndMeasureRed();

    // An opacity of 0.3 leaves 30 percent of the red, and more where two surfaces lie behind each other.
    PiplineShaderMngr::SetFadeByCustomShader(figure->Owner(), 0.3f);
    const float faded = DrawAndMeasureRed() / usual;
    EXPECT_GT(faded, 0.25f);
    EXPECT_LT(faded, 0.6f);

    PiplineShaderMngr::SetStandard(figure->Owner());
    EXPECT_NEAR(DrawAndMeasureRed() / usual, 1, 0.01f);
}

TEST_F(FigurePictureTest, InnerSidesAreDrawnOnlyInFullDetail) {
    // The camera is inside the body, so it only sees the inner sides of skin, hair and clothes.
    figure->Transform().SetPosition({0, -1.1f, 0});
    camera->nearPlane = 0.01f;
    const auto drawAndMeasureCentre = [this] {
        app.RunFrame();
        return PixelAt(0, 0).r;
    };
    EXPECT_LT(drawAndMeasureCentre(), 0.05f);

    figure->UseFullDetail();
    EXPECT_GT(drawAndMeasureCentre(), 0.1f);
}

TEST_F(FigurePictureTest, FigureBetweenCameraAndUserFades) {
    const float usual = DrawAndMeasureRed();
    MakeTappable(figure->Owner());
    SceneObject* user = SceneObject::Create("User");
    const auto control = camera->Owner().AddComponent<TransparentControl>();
    control->TargetObject = &user->Transform();

    // The figure is 1.3 m in front of the camera.
    user->Transform().SetPosition({0, 0, 4});
    // The shader for faded objects has to be loaded first.
    ASSERT_TRUE(app.RunUntil([&] {
        control->UpdateSelf();
        return control->Count() > 0;
    }));
    // Fading takes a second, and ends at an opacity of 0.2.
    for (int i = 0; i < 12; ++i) {
        app.RunFrame(0.1);
        control->UpdateSelf();
    }
    EXPECT_LT(DrawAndMeasureRed() / usual, 0.4f);

    // The user steps aside.
    user->Transform().SetPosition({4, 0, 0});
    control->UpdateSelf();
    EXPECT_EQ(control->Count(), 0u);
    EXPECT_NEAR(DrawAndMeasureRed() / usual, 1, 0.01f);
}

}  // namespace Hotfix
