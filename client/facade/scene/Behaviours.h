#pragma once

#include "client/framework/Singleton.h"
#include "client/player/rig/Player.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Event.h"
#include "engine/render/LevelGroup.h"
#include "engine/ui/widgets/Image.h"

// Small components that scenes and scripts add to their objects.

inline namespace OwnSymbols {

/// Fades in an image each time the component is enabled.
class ImageAlphaAni : public engine::Component {
public:
    /// `timeLength`: duration of the fade. `passTime`: time since the fade began. Both are in seconds.
    float timeLength = 0, passTime = 0;
    engine::Ref<engine::ui::Image> image;

    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(ImageAlphaAni, (engine::Component), (timeLength, image), (), ())

private:
    engine::Task<> Fade();

    engine::TaskHandle m_fade;
};

/// Plays a sound each time the component is enabled.
class EnableMusic : public engine::Component {
public:
    engine::Ref<engine::AudioSource> audioSource;
    /// Seconds to skip at the beginning of the sound.
    float DeleyTime = 0.01f;

    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(EnableMusic, (engine::Component), (audioSource, DeleyTime), (), ())
};

/// Rebuilds the object's LevelGroup: each level of detail gets all renderers below the child with the same
/// index.
class LodGroupRefresh : public engine::Component {
public:
    void ResetAllLod();

    BOOST_DESCRIBE_CLASS(LodGroupRefresh, (engine::Component), (ResetAllLod), (), ())
};

/// In each frame, raises `OnDistanceChange` with the distance between two objects in metres. By default, one
/// is the object of the user's Player component, the other is the object that has this component.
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

/// Adds the navigation module's own NavOffMeshLinkUpdater to the same object, if that module is loaded.
class NavOffMeshLinkUpdater : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NavOffMeshLinkUpdater, (engine::Component), (), (), ())
};

/// Logs the number of objects in the loaded scenes.
class Test : public engine::Component {
public:
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(Test, (engine::Component), (), (), ())
};

/// Keeps its object alive when another scene is loaded. For objects that play a scene's sounds.
class SourceManage : public engine::Component {
public:
    inline static engine::Ref<SourceManage> Instance;
    /// Scripts share this value with each other. The client doesn't use it.
    inline static bool isActivity = false;

    void OnCreated() override {
        Instance = this;
        Owner().SurviveSceneLoads();
    }

    BOOST_DESCRIBE_CLASS(SourceManage, (engine::Component), (), (), ())
};

/// Base class of singletons that survive scene changes. If there's an instance already, a new component
/// destroys its own object.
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
