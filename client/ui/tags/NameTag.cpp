#include "client/ui/tags/NameTag.h"

#include <unicode/uchar.h>

#include "engine/base/Text.h"
#include "engine/device/Platform.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::ui::Label;

namespace {

/// Lower limit for distances from the camera, in metres. Prevents divisions by 0.
constexpr float LeastDistance = 0.1f;

/// Returns the width of the text in a single line, regardless of the label's size.
float WidthOf(const Label& label, std::string_view text) {
    // Allocated once and never destroyed, so that all calls reuse its memory.
    static engine::ui::TextLayout& layout = *new engine::ui::TextLayout;
    engine::ui::TextSettings settings = label.Settings(/*extents=*/{});
    settings.wrap = false;
    return layout.Measure(text, settings).x;
}

/// Returns the name as a single line of at most 64 characters, without invisible characters.
std::u32string CleanName(const std::string& name) {
    constexpr size_t MaxCharacters = 64;
    std::u32string text;
    for (const char32_t character : engine::ToCodePoints(name)) {
        const auto code = static_cast<UChar32>(character);
        // Some control characters also count as white space, such as line breaks. They become spaces.
        const bool isSpace = u_isUWhiteSpace(code);
        const bool isLeadingSpace = isSpace && text.empty();
        const bool isInvisible = !isSpace && (u_isISOControl(code) || u_charType(code) == U_FORMAT_CHAR);
        if (isLeadingSpace || isInvisible) continue;

        text += isSpace ? U' ' : character;
        if (text.size() == MaxCharacters) break;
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
        // Leave no space and no combining character, such as an accent, in front of the "…".
        while (text.size() > 1 && (text.back() == U' ' || u_getCombiningClass(UChar32(text.back())) != 0))
            text.pop_back();
        shown = engine::ToUtf8(text) + "…";
    }
    return shown;
}

/// Returns the first letter of the name in upper case. Empty if the name is empty.
std::string InitialOf(const std::u32string& name) {
    if (name.empty()) return "";
    const auto initial = static_cast<char32_t>(u_toupper(static_cast<UChar32>(name.front())));
    return engine::ToUtf8(std::u32string(1, initial));
}

/// Returns the font size in metres that a name needs at this depth to look between `Smallest` and `Largest`
/// on the screen. `zoom`: the vertical scale of the camera's projection.
float FontSizeInMetres(float depth, float zoom) {
    /// Up to this distance in metres, names have the largest font size.
    constexpr float Near = 4;
    /// Height in pixels of the screen that the font sizes `Largest` and `Smallest` are for.
    constexpr float ScreenHeight = 720;
    // Names get smaller with the distance, but never too small to read.
    const float pixels = std::clamp(NameTag::Largest * Near / std::max(depth, LeastDistance),
                                    NameTag::Smallest, NameTag::Largest);
    // Convert to metres. At this depth, the screen shows `2 * depth / zoom` metres from top to bottom.
    return pixels / ScreenHeight * 2 * depth / zoom;
}

/// Returns how far the content is from the camera, as a share of the tag's `distance`.
float ShareOfDistance(float distance) {
    // In a headset, leave the content in place, because users see with two eyes that it's nearer.
    if (engine::GetBuildProfile() == engine::BuildProfile::Headset) return 1;

    // Move the content up to one metre towards the camera, but at most half of the way. Otherwise, things
    // close to the person would cut through it, such as the posts and lanterns of a stall. If it moved
    // farther, it could come through walls.
    constexpr float Lead = 1;
    return 1 - std::min(Lead / std::max(distance, LeastDistance), 0.5f);
}

}  // namespace

void NameTag::Show(const std::string& name) {
    const std::u32string text = CleanName(name);
    const std::string shown = TruncateToWidth(*nameLabel, text, maxNameWidth);
    nameLabel->SetText(shown);
    letterLabel->SetText(InitialOf(text));

    // Make the whole tag wider or narrower by as much as the name. Parts that are anchored to the tag's sides
    // move along, and everything else keeps its size.
    const float oldWidth = nameLabel->Rectangle().Size().x;
    const float newWidth = std::ceil(WidthOf(*nameLabel, shown));
    content->SetWidth(content->Size().x - oldWidth + newWidth);
}

void NameTag::SetPortrait(const engine::Asset<engine::ui::Sprite>& picture) {
    portrait->SetSprite(picture);
    portrait->SetEnabled(static_cast<bool>(picture));
    letterLabel->SetEnabled(!picture);
}

void NameTag::ScaleToDistance(float depth, float distance, float zoom) {
    const float scale = FontSizeInMetres(depth, zoom) / nameLabel->FontSize();
    m_size = content->Size() * scale;

    // Move the content towards the camera, so that things close to the person don't cut through it. Make it
    // smaller by the same share, so that it looks the same.
    const float distanceShare = ShareOfDistance(distance);
    // The tag's z axis points away from the camera, so a negative z is nearer to it.
    content->SetLocalPosition({0, 0, distance * (distanceShare - 1)});
    content->SetLocalScale(engine::Vector3::One() * (scale * distanceShare));
}

void NameTag::UpdateFade(bool fadesOut) {
    constexpr float FadeSeconds = 0.2f;
    m_fadesOut = fadesOut;
    if (!m_group) m_group = content->Owner().GetOrAddComponent<engine::ui::CanvasGroup>();

    // A tag that has just appeared is shown or hidden at once, without a transition.
    const float step = m_isNew ? 1 : engine::FrameTime() / FadeSeconds;
    m_isNew = false;
    m_group->SetAlpha(std::clamp(m_group->Alpha() + (fadesOut ? -step : step), 0.0f, 1.0f));
}

}  // namespace Telvo::Zuzi::QEL::UI
