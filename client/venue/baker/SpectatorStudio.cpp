#include "client/venue/baker/SpectatorStudio.h"

#include "client/venue/baker/Auto3to2.h"
#include "engine/base/Text.h"
#include "engine/device/Folders.h"
#include "engine/render/Renderer.h"
#include "engine/scene/Application.h"

/// Takes the pictures for the sprite sheets of the audience. `rings` lists the figures, and the ring of
/// viewpoints for them. Then quits the client: the scene with this component only exists for these pictures.
engine::Task<> SpectatorStudio::TakePictures() {
    const std::string outputFolder = engine::folders::Persistent() + "/spectators/";
    for (size_t i = 0; i < rings.size(); ++i) {
        chair->SetActive(rings[i].showsChair);
        for (const int32_t figure : rings[i].figures)
            co_await TakePictures(rings[i], people.at(static_cast<size_t>(figure)),
                                  engine::Format("{0}{1}/{2}/", outputFolder, i, figure));
    }
    engine::Application::Get().Quit();
}

/// Takes the pictures of one figure from all viewpoints of a ring, and writes them to `folder`.
engine::Task<> SpectatorStudio::TakePictures(Ring ring, engine::Asset<engine::Template> figure,
                                             std::string folder) {
    // The pose that SeatsPool gives to a figure on a chair at the origin.
    const engine::Vector3 position{0, 1, 0}, eulerDegrees{-20, 180, 0};
    const engine::Ref<engine::SceneObject> person = engine::Instantiate(figure->Root());
    const engine::Ref<engine::SceneObject> tripod = engine::SceneObject::Create("Tripod");
    person->Transform().SetPositionAndRotation(position, engine::Quaternion::Euler(eulerDegrees));

    const engine::Ref<Auto3to2> baker = tripod->AddComponent<Auto3to2>();
    // In spite of its name, `female` can be any figure.
    baker->female = person;
    baker->textureSize = textureSize;
    baker->frameRate = ring.frameRate;
    baker->thetaCount = ring.viewpoints;
    baker->phiHeight = ring.height;
    baker->folder = std::move(folder);

    // Wait until the components of the figure and the baker have started.
    for (int frame = 0; frame < 3; ++frame) co_await engine::NextFrame();
    // Draw the figure with all its triangles. The usual `tolerance` of crowd figures leaves out too many for
    // a picture of a single figure.
    for (engine::Renderer* part : person->GetComponentsBelow<engine::Renderer>(/*withInactive=*/true))
        part->tolerance = 0;

    co_await baker->Bake();
    person->Destroy();
    tripod->Destroy();
}
