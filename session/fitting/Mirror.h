#pragma once

#include "client/config/avatar/EditorRecords.h"
#include "engine/render/Camera.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/widgets/Image.h"
#include "session/figure/Figure.h"

namespace Hotfix {

/// Position of a mirror's camera: height above the figure's feet, and distance from them, in metres.
struct MirrorCameraPosition {
    float height = 0, distance = 0;
};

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
    engine::Ref<engine::SceneObject> m_studio;
    engine::Ref<engine::Camera> m_camera;
    engine::Ref<Figure> m_figure;
    bool m_isFrozen = false;
    /// `m_mainCamera`: the main camera, which draws nothing while the window covers the space; null in a
    /// headset, where the space stays visible. `m_mainMask` and `m_mainClear`: its original settings.
    engine::Ref<engine::Camera> m_mainCamera;
    uint32_t m_mainMask = 0;
    engine::CameraClear m_mainClear{};
    /// Where `m_camera` is, and the position to which it's moving.
    MirrorCameraPosition m_cameraPosition, m_cameraGoal;
};

}  // namespace Hotfix
