#pragma once

#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// Base class for the mark at the end of a pointer's ray. The input module calls its functions when the
/// pointer enters, presses or drags an object. `isInteractive` tells whether the object reacts to a press.
class PointerEvent : public engine::Component {
public:
    using SceneObject = engine::SceneObject;

    virtual void OnPointerEnter(SceneObject* /*curHit*/, engine::Vector3 /*intersectionPosition*/,
                                bool /*isInteractive*/) {}
    virtual void OnPointerStay(SceneObject* /*curHit*/, engine::Vector3 /*intersectionPosition*/,
                               bool /*isInteractive*/) {}
    virtual void OnPointerExit(SceneObject* /*curHit*/) {}
    virtual void OnPointerPressDown(SceneObject* /*curHit*/) {}
    virtual void OnPointerPressUp(SceneObject* /*curHit*/) {}
    virtual void OnPointerClick(SceneObject* /*curHit*/) {}
    virtual void OnPointerDragStart(SceneObject* /*curHit*/) {}
    virtual void OnPointerDragging(SceneObject* /*curHit*/) {}
    virtual void OnPointerDragEnd(SceneObject* /*curHit*/) {}

    BOOST_DESCRIBE_CLASS(PointerEvent, (engine::Component), (), (), ())
};

}  // namespace Telvo::VR
