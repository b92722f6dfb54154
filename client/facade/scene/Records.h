#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/config/avatar/ModelInfo.h"
#include "client/facade/NetworkObject.h"
#include "client/framework/CheckProcedure.h"
#include "engine/render/animation/AnimationClip.h"

// Components and structs that only store data for scripts. The client doesn't read them.

inline namespace OwnSymbols {

/// An animation and the object that it belongs to.
struct AnimGo {
    std::string animName;
    engine::Ref<engine::SceneObject> animGo;
};
BOOST_DESCRIBE_STRUCT(AnimGo, (), (animName, animGo))

struct AnimCtrl {
    std::string animName;
    engine::Ref<engine::SceneObject> animGo;
    bool on = false, onLoop = false;
};
BOOST_DESCRIBE_STRUCT(AnimCtrl, (), (animName, animGo, on, onLoop))

class AnimCtrlStore : public Telvo::VR::Vask::NetworkObject {
public:
    /// The object that has the video player.
    engine::Ref<engine::SceneObject> ReelcastVidPlayer;
    std::vector<AnimGo> AnimGos;
    AnimCtrl defaultAnim;
    float TimeGranularity = 0.002f;

    BOOST_DESCRIBE_CLASS(AnimCtrlStore, (Telvo::VR::Vask::NetworkObject),
                         (ReelcastVidPlayer, AnimGos, defaultAnim, TimeGranularity), (), ())
};

class AnimationComp : public engine::Component {
public:
    engine::Ref<engine::SceneObject> targetBones;
    std::vector<engine::Asset<engine::AnimationClip>> allAnimClips;

    BOOST_DESCRIBE_CLASS(AnimationComp, (engine::Component), (targetBones, allAnimClips), (), ())
};
class AnimationExport : public engine::Component {
public:
    std::vector<engine::Asset<engine::AnimationClip>> allAnimClips;

    BOOST_DESCRIBE_CLASS(AnimationExport, (engine::Component), (allAnimClips), (), ())
};

/// Data about the parts of an avatar, for tools that create avatars.
class ModelEquipmentPart : public engine::Component {
public:
    using Setting = Telvo::Zuzi::QEL::Config::Define::Avatar::ModelEquipmentPartSetting;
    using Info = Telvo::Zuzi::QEL::Config::Define::Avatar::ModelInfoSave;

    static constexpr const char* settingPath = "Assets/Avatar/ModelSetting/ModelSetting.json";
    static constexpr const char* modelInfoPath = "Assets/Avatar/ModelSetting/ModelInfo.json";

    std::string settingText, modelInfoText;
    std::vector<Setting> parts;
    std::map<std::string, Setting> name2partDict;
    std::map<std::string, Info> infoDict, saveInfoDict;
    Info me;

    BOOST_DESCRIBE_CLASS(ModelEquipmentPart, (engine::Component), (), (), ())
};

/// Marks templates that should be loaded only as parts of others. This is a mark for scripts: the client
/// ignores it.
class DontLoadPrefabMark : public engine::Component {
    BOOST_DESCRIBE_CLASS(DontLoadPrefabMark, (engine::Component), (), (), ())
};

/// Base class for joysticks that scripts implement.
class AbstractJoystick : public engine::Component {
public:
    virtual float Horizontal() const = 0;
    virtual float Vertical() const = 0;

    BOOST_DESCRIBE_CLASS(AbstractJoystick, (engine::Component), (), (), ())
};

/// Stands in for the client's own fixed joystick, so that scripts can refer to this class. Doesn't move the
/// player.
class FixedJoystick : public engine::Component {
public:
    std::function<void()> pointerDown, pointerUp;

    void ReceivePointerDownData() {}
    void ReceivePointerUpData() {}

    BOOST_DESCRIBE_CLASS(FixedJoystick, (engine::Component), (), (), ())
};

/// Base class of steps that a script's task can wait for.
using VaskBaseYieldInstruction = Telvo::APPFramework::Utility::BaseYieldInstruction;

}  // namespace OwnSymbols
