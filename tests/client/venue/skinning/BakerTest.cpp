#include "client/venue/baker/Auto3to2.h"

#include <filesystem>

#include "client/venue/skinning/ECS_GPUAnimatorManager.h"
#include "engine/device/Files.h"
#include "tests/engine/render/Stage.h"

using engine::SceneObject;
namespace files = engine::files;

/// Fixture with a baker, which takes pictures of a figure's animations: 2 pictures per second from 4
/// viewpoints. The figure has two clips. "idle" lasts 2 seconds and "nod/twice" 1.2 seconds.
class Baker : public Stage {
protected:
    Baker() {
        engine::ComponentType::Register<ECS_GPUAnimatorManager>();
        engine::ComponentType::Register<ECS_GPUAnimator>();
        engine::ComponentType::Register<Auto3to2>();
        camera->Owner().SetTag("MainCamera");
        std::filesystem::remove_all(folder);

        baker = SceneObject::Create("Baker")->AddComponent<Auto3to2>();
        baker->female = MakeFigure();
        baker->folder = folder;
        baker->thetaCount = 4;
        baker->textureSize = 8;
        baker->frameRate = 2;
    }
    ~Baker() override { std::filesystem::remove_all(folder); }

    static SceneObject* MakeFigure() {
        auto clips = engine::Asset<ECS_GPUAnimation_Data>::Make();
        clips->clips = {{.clipName = "nod/twice",
                         .totalFrame = 12,
                         .startFrame = 20,
                         .fps = 10,
                         .wrapMode = GPUWrapMode::Once},
                        {.clipName = "idle", .totalFrame = 20, .startFrame = 0, .fps = 10}};
        SceneObject* figure = SceneObject::Create("Figure");
        figure->SetActive(false);
        figure->AddComponent<ECS_GPUAnimator>()->animationData = clips;
        figure->SetActive(true);
        return figure;
    }

    engine::Ref<Auto3to2> baker;
    const std::string folder = testing::TempDir() + "ostrel-baker/";
};

TEST_F(Baker, WritesTablesThenPicturesAndLeavesOtherFilesAlone) {
    files::Write(folder + "0/old_3.png", "old");
    files::Write(folder + "0/notes.txt", "mine");
    app.RunFrame(0.02);
    // Each line has the clip's name, its first and last picture, what happens at the end (0: it's repeated,
    // 1: it stops, 2: the last picture stays), and its duration. Picture 0 shows an empty seat.
    EXPECT_EQ(files::Read(folder + "anims.txt"), "empty_red,0,0,2,0.5\nidle,1,4,0,2\nnod/twice,5,6,1,1.2\n");
    // Viewpoint 0 is 20 m to the right and 3 m high.
    EXPECT_EQ(files::Read(folder + "views.txt").substr(0, 9), "0,20,3,0,");

    // New pictures replace old ones. The baker changes the time scale only while it works.
    app.clock.SetTimeScale(0.5f);
    const engine::TaskHandle work = baker->StartTask(baker->Bake());
    for (int i = 0; i < 200 && work.Running(); ++i) app.RunFrame(0.02);
    EXPECT_EQ(app.clock.TimeScale(), 0.5f);
    EXPECT_EQ(files::List(folder + "0"),
              (std::vector<std::string>{"empty_red_0.png", "idle_1.png", "idle_2.png", "idle_3.png",
                                        "idle_4.png", "nod_twice_5.png", "nod_twice_6.png", "notes.txt"}));
}
