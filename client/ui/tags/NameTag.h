#pragma once

#include "engine/ui/CanvasPart.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Portrait.h"

namespace Telvo::Zuzi::QEL::UI {

/// What stands above somebody's head: the name, and beside it a round portrait, or the name's first letter
/// while there is none.
///
/// It is as wide as the name, which is cut when it's too long. HeadTopManager places the tag's object; the
/// content below that changes its size with the distance, so that the name can be read near and far, and
/// comes a little towards the camera.
class NameTag : public engine::Component {
public:
    /// On a screen of 720 lines, in pixels: names close by, and far away.
    static constexpr float Largest = 22, Smallest = 15;

    engine::Ref<engine::RectangleTransform> content;
    engine::Ref<engine::ui::Label> nameLabel, letterLabel;
    engine::Ref<engine::ui::Portrait> portrait;
    /// Of the longest name, in units of the canvas.
    float maxNameWidth = 300;

    /// Once, when the tag can first be seen.
    engine::Event<> OnFirstShown;

    /// Whatever somebody calls himself: it's a text, never markup, and one line.
    void Show(const std::string& name);
    /// None shows the letter.
    void SetPortrait(const engine::Asset<engine::ui::Sprite>& picture);
    /// The own object stands `depth` metres before a camera that sees 2 / `zoom` metres one metre away, from
    /// bottom to top; `distance` is the way there.
    void Fit(float depth, float distance, float zoom);
    /// In metres, at the own object's distance.
    engine::Vector2 Size() const { return m_size; }
    /// Fades while a nearer one is in the way. Asked each frame.
    void GiveWay(bool gives);
    bool GivesWay() const { return m_givesWay; }

    void OnEnabled() override {
        m_isNew = true;
        std::exchange(OnFirstShown, {}).Raise();
    }

    BOOST_DESCRIBE_CLASS(NameTag, (engine::Component),
                         (content, nameLabel, letterLabel, portrait, maxNameWidth), (), ())

private:
    engine::Ref<engine::ui::CanvasGroup> m_group;
    engine::Vector2 m_size;
    bool m_givesWay = false, m_isNew = true;
};

}  // namespace Telvo::Zuzi::QEL::UI
