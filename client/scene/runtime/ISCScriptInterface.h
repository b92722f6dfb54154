#pragma once

#include <functional>

#include "client/scene/description/SCPropertyModel.h"
#include "engine/base/Errors.h"

namespace engine {
class ScriptType;
}

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Interface through which the scripts of components and spaces receive the values of their parameters. All
/// these scripts are engine components from one script module. A parameter is a public member of the script's
/// class:
///
///     SCRIPT_MODULE("Telvo.Zuzi.QEL.SCScripts", table) {
///         table.Add<Demo::Lamp>()
///             .Mark(SCComponentClassAttribute(SCComponentType::Image))
///             .Mark("speed", SCComponentParamAttribute(SCParamType::RangeInt));
///     }
class ISCScriptInterface {
public:
    using OnComplete = std::function<void(int32_t errorCode)>;

    virtual ~ISCScriptInterface() = default;
    /// Receives a new value for the parameter `varName`. `onComplete` may be null, since scenes don't wait
    /// for a result.
    virtual void UpdateScriptValue(const std::string& varName, const SCValue& varValue,
                                   const OnComplete& onComplete) = 0;
};

// --- Marks for script classes and their parameters, also for the editors in which spaces are made

enum class SCComponentType { Default = -1, Image = 0, Video = 1, Voice = 2 };

/// Attribute that a script module gives to a script class with Mark(). Says what the script adds to its
/// component, for example an image or a video.
struct SCComponentClassAttribute {
    explicit SCComponentClassAttribute(SCComponentType componentType) : ComponentType(componentType) {}
    /// Not provided: throws a NotImplementedError.
    explicit SCComponentClassAttribute(const engine::ScriptType&) {
        throw engine::NotImplementedError("SCComponentClassAttribute");
    }

    SCComponentType ComponentType;
};

enum class SCParamType {
    SelectBool = 0,
    RandomInt = 1,
    RangeInt = 2,
    Image = 3,
    Video = 4,
    Voice = 5,
    Text = 6
};

/// Attribute that a script module gives to a public member of a script class with Mark(). Makes the member a
/// parameter, whose value is saved with the scene. `ParamType` is only for the editors in which spaces are
/// made.
struct SCComponentParamAttribute {
    explicit SCComponentParamAttribute(SCParamType paramType) : ParamType(paramType) {}

    SCParamType ParamType;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
