#include "session/social/Face.h"

#include <unicode/uchar.h>

namespace Hotfix {

void Face::Show(uint64_t role, const std::string& name, bool isOnline) {
    std::u32string initial = engine::ToCodePoints(name).substr(0, 1);
    for (char32_t& character : initial)
        character = static_cast<char32_t>(u_toupper(static_cast<UChar32>(character)));
    letter->SetText(engine::ToUtf8(initial));
    sign->SetActive(role == 0);
    online->SetActive(isOnline);

    // Replace the portrait only for another player.
    if (m_role == role) return;
    m_role = role;
    SetPicture(nullptr);
    m_portrait.Release();
    LoadPortrait();
}

void Face::LoadPortrait() {
    // Channels have no portrait.
    if (m_role == 0) return;
    m_portrait.Load(*this, m_role, [this](const PortraitLoader::Sprite& sprite) { SetPicture(sprite); });
}

void Face::ShowChannel() {
    constexpr uint64_t NoPlayer = 0;
    Show(NoPlayer, /*name=*/"", /*isOnline=*/false);
}

void Face::SetPicture(const PortraitLoader::Sprite& sprite) {
    picture->SetSprite(sprite);
    letter->SetEnabled(!sprite);
}

}  // namespace Hotfix
