#pragma once

#include "client/config/avatar/EditorRecords.h"
#include "engine/render/Camera.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/widgets/Image.h"
#include "session/figure/Figure.h"

namespace Hotfix {

/// Shows a figure on a canvas. It stands in a studio and turns when the picture is dragged.
///
/// On the object of the RawImage that has the picture.
class Mirror : public engine::Component,
               public engine::ui::PotentialDragHandler,
               public engine::ui::DragHandler {
    using View = Telvo::Zuzi::QEL::Config::Define::Avatar::CameraData;

public:
    /// In place of the one that stands there.
    Figure& Place(std::shared_ptr<const Wardrobe::Body> body);
    engine::Maybe<Figure> Shown() const { return m_figure.Get(); }
    /// Eases there. Without a view it shows all of the figure.
    void LookAt(const View* view);
    void HoldStill(bool still);

    void OnPotentialDrag(engine::ui::PointerData& data) override { data.useDragThreshold = false; }
    void OnDrag(engine::ui::PointerData& data) override;
    void OnCreated() override;
    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Mirror, (engine::Component), (), (), (floor, hint))

private:
    void FitPicture();
    void PlaceFloor();

    /// What lies under the feet, beside the picture.
    engine::Ref<engine::RectangleTransform> floor;
    /// Goes with the first turn.
    engine::Ref<engine::SceneObject> hint;

    engine::Ref<engine::SceneObject> m_set;
    engine::Ref<engine::Camera> m_camera;
    engine::Ref<Figure> m_figure;
    bool m_still = false;
    /// The one that looks at the space, with what it sees otherwise.
    engine::Ref<engine::Camera> m_covered;
    uint32_t m_seen = 0;
    engine::CameraClear m_clear{};
    /// Of the camera, from the figure's feet: height and distance in metres. The second one is where it goes.
    engine::Vector2 m_view, m_goal;
};

}  // namespace Hotfix
