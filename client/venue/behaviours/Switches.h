#pragma once

#include "client/ui/list/ListDataRenderPersistence.h"
#include "engine/render/animation/Animator.h"
#include "engine/ui/widgets/Label.h"

// Small components for objects in venues.

/// Keeps its object invisible: whenever the object is activated, OnFrame() deactivates it again.
class TakePhotoNameTxt : public engine::Component {
public:
    engine::Ref<engine::ui::Label> name;

    /// Looks up the scene object "Center" at once, and then every three seconds. Never ends. Only scripts can
    /// start this task, and nothing reads its result.
    engine::Task<> FindCenter();

    void OnFrame() override { Owner().SetActive(false); }

    BOOST_DESCRIBE_CLASS(TakePhotoNameTxt, (engine::Component), (name), (), ())

private:
    engine::Ref<engine::SceneObject> _center;
};

/// Another name for Telvo::Zuzi::QEL::UI::ListDataRenderPersistence. The scenes of venues use this name.
class ListDataRenderPersistence : public Telvo::Zuzi::QEL::UI::ListDataRenderPersistence {
public:
    BOOST_DESCRIBE_CLASS(ListDataRenderPersistence, (Telvo::Zuzi::QEL::UI::ListDataRenderPersistence), (), (),
                         ())
};

/// Switches the seat groups between concentric circles and a helix when the user presses M.
class Ostrel_MinInteractionController : public engine::Component {
public:
    engine::Ref<engine::Animator> seatGroupAnimator;

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Ostrel_MinInteractionController, (engine::Component), (seatGroupAnimator), (), ())
};
