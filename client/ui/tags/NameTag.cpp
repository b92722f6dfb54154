#include "client/ui/tags/NameTag.h"

#include <unicode/uchar.h>

#include "engine/base/Text.h"
#include "engine/device/Platform.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::ui::Label;

namespace {

/// Returns the width of the text in a single line, regardless of the label's size.
float WidthOf(const Label& label, std::string_view text) {
    static engine::ui::TextLayout& layout = *new engine::ui::TextLayout;
    engine::ui::TextSettings settings = label.Settings({});
    settings.wrap = false;
    return layout.Measure(text, settings).x;
}

/// Returns the name as a single line of at most 64 characters, without invisible characters.
std::u32string CleanName(const std::string& name) {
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

/// Returns the longest beginning of the text that fits into `width`, followed by "…" if something had to be
/// cut off.
std::string TruncateToWidth(const Label& label, std::u32string text, float width) {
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
    const std::u32string text = CleanName(name);
    const std::string shown = TruncateToWidth(*nameLabel, text, maxNameWidth);
    nameLabel->SetText(shown);
    std::u32string letter = text.substr(0, 1);
    for (char32_t& character : letter) character = static_cast<char32_t>(u_toupper(UChar32(character)));
    letterLabel->SetText(engine::ToUtf8(letter));
    // Make the whole tag wider or narrower by as much as the name. Parts that are anchored to the tag's sides
    // move along, and everything else keeps its size.
    engine::RectangleTransform& place = nameLabel->Rectangle();
    content->SetWidth(content->Size().x - place.Size().x + std::ceil(WidthOf(*nameLabel, shown)));
}

void NameTag::SetPortrait(const engine::Asset<engine::ui::Sprite>& picture) {
    portrait->SetSprite(picture);
    portrait->SetEnabled(static_cast<bool>(picture));
    letterLabel->SetEnabled(!picture);
}

void NameTag::ScaleToDistance(float depth, float distance, float zoom) {
    // Names get smaller with the distance, but never too small to read.
    constexpr float Lines = 720, Near = 4;
    const float pixels = std::clamp(Largest * Near / std::max(depth, 0.1f), Smallest, Largest);
    const float metres = pixels / Lines * 2 * depth / zoom;
    const float scale = metres / nameLabel->FontSize();
    m_size = content->Size() * scale;
    // Move the content up to one metre towards the camera. Otherwise, things close to the person would cut
    // through it, such as the posts and lanterns of a stall. If it moved farther, it could come through
    // walls. In a headset, leave it in place, because users see with two eyes that it's nearer.
    constexpr float Lead = 1;
    const bool stays = engine::GetBuildProfile() == engine::BuildProfile::Headset;
    const float share = stays ? 1 : 1 - std::min(Lead / std::max(distance, 0.1f), 0.5f);
    content->SetLocalPosition({0, 0, distance * (share - 1)});
    content->SetLocalScale(engine::Vector3::One() * (scale * share));
}

void NameTag::UpdateFade(bool fadesOut) {
    constexpr float Seconds = 0.2f;
    m_fadesOut = fadesOut;
    if (!m_group) m_group = content->Owner().GetOrAddComponent<engine::ui::CanvasGroup>();
    const float step = std::exchange(m_isNew, false) ? 1 : engine::FrameTime() / Seconds;
    m_group->SetAlpha(std::clamp(m_group->Alpha() + (fadesOut ? -step : step), 0.0f, 1.0f));
}

}  // namespace Telvo::Zuzi::QEL::UI
