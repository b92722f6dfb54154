#pragma once

#include "client/framework/Singleton.h"
#include "client/player/rig/Player.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Event.h"
#include "engine/render/LevelGroup.h"
#include "engine/ui/widgets/Image.h"

// Small things that scenes and scripts put on their objects.

inline namespace OwnSymbols {

/// Lets an image appear slowly each time it's switched on.
class ImageAlphaAni : public engine::Component {
public:
    /// Seconds.
    float timeLength = 0, passTime = 0;
    engine::Ref<engine::ui::Image> image;

    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(ImageAlphaAni, (engine::Component), (timeLength, image), (), ())

private:
    engine::Task<> Fade();

    engine::TaskHandle m_fade;
};

/// Plays a sound each time it's switched on.
class EnableMusic : public engine::Component {
public:
    engine::Ref<engine::AudioSource> audioSource;
    /// Seconds that are left out at its beginning.
    float DeleyTime = 0.01f;

    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(EnableMusic, (engine::Component), (audioSource, DeleyTime), (), ())
};

/// Gives each level of its object's group what hangs below the child of the same number.
class LodGroupRefresh : public engine::Component {
public:
    void ResetAllLod();

    BOOST_DESCRIBE_CLASS(LodGroupRefresh, (engine::Component), (ResetAllLod), (), ())
};

/// Tells in each frame how far two things are from each other. Left out, they are the user and its own
/// object.
class DistanceChecker : public engine::Component {
public:
    using DistanceChange = engine::Event<float>;

    engine::Ref<engine::SceneObject> objectFirst, objectSecond;
    DistanceChange OnDistanceChange;

    void setNeedCheckDistance(bool needed) { needCheckDistance = needed; }

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(DistanceChecker, (engine::Component), (objectFirst, objectSecond, OnDistanceChange),
                         (), ())

private:
    bool needCheckDistance = true;
};

/// Becomes what a package for ways through spaces has for it, once that package is there.
class NavOffMeshLinkUpdater : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NavOffMeshLinkUpdater, (engine::Component), (), (), ())
};

/// Logs how many objects there are.
class Test : public engine::Component {
public:
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(Test, (engine::Component), (), (), ())
};

/// Holds a scene's sounds beyond that scene.
class SourceManage : public engine::Component {
public:
    inline static engine::Ref<SourceManage> Instance;
    /// For scripts among themselves.
    inline static bool isActivity = false;

    void OnCreated() override {
        Instance = this;
        Owner().SurviveSceneLoads();
    }

    BOOST_DESCRIBE_CLASS(SourceManage, (engine::Component), (), (), ())
};

/// The one of its kind, which outlives its scene. A second one goes with its object.
template <typename T>
class SingletonComponentBase : public engine::Component {
public:
    inline static engine::Ref<T> Instance;

    void OnCreated() override {
        if (Instance) return Owner().Destroy();
        Instance = static_cast<T*>(this);
        Owner().SurviveSceneLoads();
    }

    BOOST_DESCRIBE_CLASS(SingletonComponentBase, (engine::Component), (), (), ())
};

}  // namespace OwnSymbols
