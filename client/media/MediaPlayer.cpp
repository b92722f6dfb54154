#include "client/media/MediaPlayer.h"

#include "engine/device/Folders.h"
#include "engine/render/Renderer.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

namespace {

/// Shows the video on the object's mesh, if it has one. `flip`: whether to turn the video upside down.
void ShowOnMesh(const engine::SceneObject& target, const engine::Asset<engine::Texture>& video, bool flip) {
    const auto renderer = target.GetComponent<engine::MeshRenderer>();
    if (!renderer) return;
    const auto material = renderer->OwnMaterial();
    if (!material) return;

    const engine::PropertyName name = material->MainTextureName();
    material->SetTexture(name, video);
    // To flip the video, read it at 1 - v instead of the texture coordinate v.
    material->SetTextureScale(name, flip ? MediaPlayer::scaleFlip : engine::Vector2{1, 1});
    material->SetTextureOffset(name, flip ? engine::Vector2{0, 1} : engine::Vector2{});
}

/// Shows the video on the object's UI image, if it has one. `flip`: whether to turn the video upside down.
void ShowOnImage(const engine::SceneObject& target, const engine::Asset<engine::Texture>& video, bool flip) {
    const auto image = target.GetComponent<engine::ui::RawImage>();
    if (!image) return;
    image->SetPicture(video);
    image->SetUvRect(flip ? MediaPlayer::uvRectFlip : MediaPlayer::uvRectNormal);
}

}  // namespace

void MediaPlayer::UpdateRenderTarget() {
    if (targets.empty()) return;
    const engine::Asset<engine::Texture> video = GetVideoTexture();
    if (!video) return;

    const bool flip = RequiresVerticalFlip();
    for (const engine::Ref<engine::SceneObject>& target : targets) {
        if (!target) continue;
        ShowOnMesh(*target, video, flip);
        ShowOnImage(*target, video, flip);
    }
}

void MediaPlayer::CopyVideoFrame(const engine::Asset<engine::Texture>& from,
                                 engine::Asset<engine::RenderTexture>& to, engine::Material* material) {
    // One additional mip level prevents flickering on distant screens. More levels would blur the video.
    const engine::TextureDescription description{
        .width = from->Width(), .height = from->Height(), .mips = 2, .automaticMips = true};
    if (!to)
        to = engine::Asset<engine::RenderTexture>::Make(description, "Film");
    else if (to->Description() != description)
        to->Resize(description);
    if (material)
        engine::DrawTexture(from, to, *material);
    else
        engine::DrawTexture(from, to);
}

std::string ShippedMediaPath() { return engine::folders::Content(); }

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
