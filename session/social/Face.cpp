#include "session/social/Face.h"

#include <unicode/uchar.h>

namespace Hotfix {

void Face::Show(uint64_t playerId, const std::string& name, bool isOnline) {
    // Players without a portrait are shown by the first letter of their name.
    std::u32string initial = engine::ToCodePoints(name).substr(0, 1);
    for (char32_t& character : initial)
        character = static_cast<char32_t>(u_toupper(static_cast<UChar32>(character)));
    letter->SetText(engine::ToUtf8(initial));
    // Channels have an icon instead. ShowChannel() passes 0 as the player's id.
    const bool isChannel = playerId == 0;
    sign->SetActive(isChannel);
    online->SetActive(isOnline);

    // If the same player is shown again, keep the portrait.
    if (m_playerId == playerId) return;
    m_playerId = playerId;
    SetPicture(nullptr);
    m_portrait.Release();
    LoadPortrait();
}

/// Requests the portrait. Runs again each time the face appears, because players change their portraits, and
/// because the server may have been unavailable.
void Face::LoadPortrait() {
    // Channels have no portrait.
    if (m_playerId == 0) return;
    m_portrait.Load(*this, m_playerId, [this](const PortraitLoader::Sprite& sprite) { SetPicture(sprite); });
}

void Face::ShowChannel() {
    constexpr uint64_t NoPlayer = 0;
    Show(NoPlayer, /*name=*/"", /*isOnline=*/false);
}

/// Shows the portrait, or the letter if `sprite` is null.
void Face::SetPicture(const PortraitLoader::Sprite& sprite) {
    picture->SetSprite(sprite);
    letter->SetEnabled(!sprite);
}

}  // namespace Hotfix
