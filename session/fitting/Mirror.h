#pragma once

#include "client/config/avatar/EditorRecords.h"
#include "engine/render/Camera.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/widgets/Image.h"
#include "session/figure/Figure.h"

namespace Hotfix {

/// Shows a figure in a UI picture. The user can drag the picture to turn the figure. The figure stands far
/// away from the space, in a Studio: a place with lamps and a camera.
///
/// Add this component to the object of the RawImage that shows the picture.
class Mirror : public engine::Component,
               public engine::ui::PotentialDragHandler,
               public engine::ui::DragHandler {
    using View = Telvo::Zuzi::QEL::Config::Define::Avatar::CameraData;

public:
    /// Creates a figure with this body, in place of the previous figure.
    Figure& ShowBody(std::shared_ptr<const Wardrobe::Body> body);
    engine::Maybe<Figure> ShownFigure() const { return m_figure.Get(); }
    /// Moves the camera smoothly to a view. Null shows the whole figure.
    void SetView(const View* view);
    void FreezeFigure(bool still);

    void OnPotentialDrag(engine::ui::PointerData& data) override { data.useDragThreshold = false; }
    void OnDrag(engine::ui::PointerData& data) override;
    void OnCreated() override;
    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Mirror, (engine::Component), (), (), (floor, hint))

private:
    void ResizeTexture();
    void PlaceShadow();

    /// The shadow below the figure's feet: a UI element with the same parent as the RawImage that shows the
    /// figure.
    engine::Ref<engine::RectangleTransform> floor;
    /// Tells the user that the figure can be turned. Hidden when the user turns it for the first time.
    engine::Ref<engine::SceneObject> hint;

    /// The studio's object, on which the figure stands.
    engine::Ref<engine::SceneObject> m_set;
    engine::Ref<engine::Camera> m_camera;
    engine::Ref<Figure> m_figure;
    bool m_isFrozen = false;
    /// `m_spaceCamera`: the main camera, which draws nothing while the window covers the space; null in a
    /// headset, where the space stays visible. `m_spaceMask` and `m_spaceClear`: its original settings.
    engine::Ref<engine::Camera> m_spaceCamera;
    uint32_t m_spaceMask = 0;
    engine::CameraClear m_spaceClear{};
    /// `m_view`: position of `m_camera`, as its height above the figure's feet (x) and its distance from them
    /// (y), in metres. `m_goal`: the position to which the camera is moving.
    engine::Vector2 m_view, m_goal;
};

}  // namespace Hotfix
