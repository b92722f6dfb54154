#include "client/ui/tags/NameTag.h"

#include <unicode/uchar.h>

#include "engine/base/Text.h"
#include "engine/device/Platform.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::ui::Label;

namespace {

/// Of the text itself, whatever room it has.
float WidthOf(const Label& label, std::string_view text) {
    static engine::ui::TextLayout& layout = *new engine::ui::TextLayout;
    engine::ui::TextSettings settings = label.Settings({});
    settings.wrap = false;
    return layout.Measure(text, settings).x;
}

/// One line without what can't be seen, and not more of it than anybody would read.
std::u32string Tidy(const std::string& name) {
    constexpr size_t Most = 64;
    std::u32string text;
    for (const char32_t character : engine::ToCodePoints(name)) {
        const auto code = static_cast<UChar32>(character);
        const bool space = u_isUWhiteSpace(code);
        if (space ? text.empty() : u_isISOControl(code) || u_charType(code) == U_FORMAT_CHAR) continue;
        text += space ? U' ' : character;
        if (text.size() == Most) break;
    }
    while (!text.empty() && text.back() == U' ') text.pop_back();
    return text;
}

/// The longest beginning that fits, with dots behind it when something is missing.
std::string Cut(const Label& label, std::u32string text, float width) {
    std::string shown = engine::ToUtf8(text);
    while (text.size() > 1 && WidthOf(label, shown) > width) {
        text.pop_back();
        while (text.size() > 1 && (text.back() == U' ' || u_getCombiningClass(UChar32(text.back())) != 0))
            text.pop_back();
        shown = engine::ToUtf8(text) + "…";
    }
    return shown;
}

}  // namespace

void NameTag::Show(const std::string& name) {
    const std::u32string text = Tidy(name);
    const std::string shown = Cut(*nameLabel, text, maxNameWidth);
    nameLabel->SetText(shown);
    std::u32string letter = text.substr(0, 1);
    for (char32_t& character : letter) character = static_cast<char32_t>(u_toupper(UChar32(character)));
    letterLabel->SetText(engine::ToUtf8(letter));
    // All but the name itself keeps its size, and what hangs on the content's sides follows them.
    engine::RectangleTransform& place = nameLabel->Rectangle();
    content->SetWidth(content->Size().x - place.Size().x + std::ceil(WidthOf(*nameLabel, shown)));
}

void NameTag::SetPortrait(const engine::Asset<engine::ui::Sprite>& picture) {
    portrait->SetSprite(picture);
    portrait->SetEnabled(static_cast<bool>(picture));
    letterLabel->SetEnabled(!picture);
}

void NameTag::Fit(float depth, float distance, float zoom) {
    // Shrinks with the distance until it would be too small to read, and keeps its size from there on.
    constexpr float Lines = 720, Near = 4;
    const float pixels = std::clamp(Largest * Near / std::max(depth, 0.1f), Smallest, Largest);
    const float metres = pixels / Lines * 2 * depth / zoom;
    const float scale = metres / nameLabel->FontSize();
    m_size = content->Size() * scale;
    // A little before its owner, or the posts and lanterns of the stall where somebody stands would cut
    // through it. Farther on it would come through walls. Two eyes would see that it's nearer.
    constexpr float Lead = 1;
    const bool stays = engine::GetBuildProfile() == engine::BuildProfile::Headset;
    const float share = stays ? 1 : 1 - std::min(Lead / std::max(distance, 0.1f), 0.5f);
    content->SetLocalPosition({0, 0, distance * (share - 1)});
    content->SetLocalScale(engine::Vector3::One() * (scale * share));
}

void NameTag::GiveWay(bool gives) {
    constexpr float Seconds = 0.2f;
    m_givesWay = gives;
    if (!m_group) m_group = content->Owner().GetOrAddComponent<engine::ui::CanvasGroup>();
    const float step = std::exchange(m_isNew, false) ? 1 : engine::FrameTime() / Seconds;
    m_group->SetAlpha(std::clamp(m_group->Alpha() + (gives ? -step : step), 0.0f, 1.0f));
}

}  // namespace Telvo::Zuzi::QEL::UI
