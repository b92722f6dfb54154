#include "client/media/MediaPlayer.h"

#include "engine/device/Folders.h"
#include "engine/render/Renderer.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

void MediaPlayer::UpdateRenderTarget() {
    if (targets.empty()) return;
    const engine::Asset<engine::Texture> picture = GetVideoTexture();
    if (!picture) return;
    const bool flip = RequiresVerticalFlip();
    for (const engine::Ref<engine::SceneObject>& target : targets) {
        if (!target) continue;
        if (const auto renderer = target->GetComponent<engine::MeshRenderer>()) {
            if (const auto material = renderer->OwnMaterial()) {
                const engine::PropertyName name = material->MainTextureName();
                material->SetTexture(name, picture);
                material->SetTextureScale(name, flip ? scaleFlip : engine::Vector2{1, 1});
                material->SetTextureOffset(name, flip ? engine::Vector2{0, 1} : engine::Vector2{});
            }
        }
        if (const auto image = target->GetComponent<engine::ui::RawImage>()) {
            image->SetPicture(picture);
            image->SetUvRect(flip ? uvRectFlip : uvRectNormal);
        }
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
