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
    if (std::exchange(m_role, role) == role) return;
    SetPicture(nullptr);
    m_portrait.Release();
    LoadPortrait();
}

void Face::LoadPortrait() {
    if (m_role)
        m_portrait.Load(*this, m_role, [this](const PortraitLoader::Sprite& sprite) { SetPicture(sprite); });
}

void Face::ShowChannel() { Show(0, "", false); }

void Face::SetPicture(const PortraitLoader::Sprite& sprite) {
    picture->SetSprite(sprite);
    letter->SetEnabled(!sprite);
}

}  // namespace Hotfix
