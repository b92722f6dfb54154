#pragma once

#include "engine/ui/CanvasPart.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Portrait.h"

namespace Telvo::Zuzi::QEL::UI {

/// The tag above a person's head: the name, and beside it a round portrait. Without a portrait, it shows the
/// first letter of the name instead.
///
/// The tag is as wide as the name. Names that are too long are cut off. HeadTopManager places the tag's
/// object. ScaleToDistance() scales the content below that object, so that the name can be read near and far,
/// and moves the content a little towards the camera.
class NameTag : public engine::Component {
public:
    /// Font size of names close to the camera and far away, in pixels on a screen with a height of 720.
    static constexpr float Largest = 22, Smallest = 15;

    engine::Ref<engine::RectangleTransform> content;
    engine::Ref<engine::ui::Label> nameLabel, letterLabel;
    engine::Ref<engine::ui::Portrait> portrait;
    /// Maximum width of the name, in canvas units.
    float maxNameWidth = 300;

    /// Raised once, when the tag becomes visible for the first time.
    engine::Event<> OnFirstShown;

    /// Shows a name as a single line of plain text, whatever characters the user has chosen for it. Its first
    /// letter is visible while there is no portrait.
    void Show(const std::string& name);
    /// Shows the portrait. If it's null, shows the name's first letter.
    void SetPortrait(const engine::Asset<engine::ui::Sprite>& picture);
    /// Adapts the content's size to the camera's distance, so that the name can be read near and far.
    /// `depth`: distance from the camera to the tag along the camera's forward direction, in metres.
    /// `distance`: straight distance between them, in metres. `zoom`: the camera's vertical scale; one metre
    /// away, the camera sees 2 / `zoom` metres from bottom to top.
    void ScaleToDistance(float depth, float distance, float zoom);
    /// Returns the size in metres that the content would have at the tag's own position. ScaleToDistance()
    /// moves the content nearer to the camera and makes it smaller, which looks the same.
    engine::Vector2 Size() const { return m_size; }
    /// Continues to fade the tag out if `fadesOut` is true, or in if it's false. Must be called every frame.
    void UpdateFade(bool fadesOut);
    bool IsFadingOut() const { return m_fadesOut; }

    void OnEnabled() override {
        m_isNew = true;
        std::exchange(OnFirstShown, {}).Raise();
    }

    BOOST_DESCRIBE_CLASS(NameTag, (engine::Component),
                         (content, nameLabel, letterLabel, portrait, maxNameWidth), (), ())

private:
    /// Makes the content transparent.
    engine::Ref<engine::ui::CanvasGroup> m_group;
    engine::Vector2 m_size;
    /// `m_isNew`: whether the tag has been enabled since the last call of UpdateFade().
    bool m_fadesOut = false, m_isNew = true;
};

}  // namespace Telvo::Zuzi::QEL::UI
