#pragma once

#include "client/ui/list/ListDataRenderPersistence.h"
#include "engine/render/animation/Animator.h"
#include "engine/ui/widgets/Label.h"

// Small things on objects of venues.

/// A label that is never seen: it hides itself again whenever somebody shows it.
class TakePhotoNameTxt : public engine::Component {
public:
    engine::Ref<engine::ui::Label> name;

    /// Looks for the venue's middle, and every three seconds again.
    engine::Task<> FindCenter();

    void OnFrame() override { Owner().SetActive(false); }

    BOOST_DESCRIBE_CLASS(TakePhotoNameTxt, (engine::Component), (name), (), ())

private:
    engine::Ref<engine::SceneObject> _center;
};

/// The settings of a list under the name that venues know.
class ListDataRenderPersistence : public Telvo::Zuzi::QEL::UI::ListDataRenderPersistence {
public:
    BOOST_DESCRIBE_CLASS(ListDataRenderPersistence, (Telvo::Zuzi::QEL::UI::ListDataRenderPersistence), (), (),
                         ())
};

/// The key M has the groups of seats wind up to a helix, or stand in circles again.
class Ostrel_MinInteractionController : public engine::Component {
public:
    engine::Ref<engine::Animator> seatGroupAnimator;

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Ostrel_MinInteractionController, (engine::Component), (seatGroupAnimator), (), ())
};
