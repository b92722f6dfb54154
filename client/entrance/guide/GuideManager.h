#pragma once

#include <functional>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// Stores the user's progress in the guide for new users, for use by downloaded modules. Survives scene
/// loads.
class GuideManager : public engine::Component {
public:
    /// Returns the instance that was created last; null if there was none or if it has been destroyed.
    static engine::Maybe<GuideManager> Instance() { return s_instance.Get(); }

    bool isGuideMode = true, isDone = false, isEnd = false;
    int totalStep = 0, currStep = 0;
    std::vector<std::function<void()>> guideActionList;
    engine::Ref<engine::SceneObject> PupWindow;

    void OnCreated() override {
        s_instance = this;
        totalStep = 9;
        Owner().SurviveSceneLoads();
    }

    BOOST_DESCRIBE_CLASS(GuideManager, (engine::Component), (), (), ())

private:
    static inline engine::Ref<GuideManager> s_instance;
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
