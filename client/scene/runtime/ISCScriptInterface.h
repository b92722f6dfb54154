#pragma once

#include <functional>

#include "client/scene/description/SCPropertyModel.h"
#include "engine/base/Errors.h"

namespace engine {
class ScriptType;
}

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// What a script class implements to hear its parameters' values. Scripts are components of one script
/// module, and a parameter is a public member of the class:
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
    /// Scenes need no answer: `onComplete` may be none.
    virtual void UpdateScriptValue(const std::string& varName, const SCValue& varValue,
                                   const OnComplete& onComplete) = 0;
};

// --- Marks, which also tell whoever lets people edit spaces what to offer them

enum class SCComponentType { Default = -1, Image = 0, Video = 1, Voice = 2 };

/// On a script class: what it brings to its component.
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

/// On a parameter: its value is saved with the scene. Scenes don't ask how it is chosen.
struct SCComponentParamAttribute {
    explicit SCComponentParamAttribute(SCParamType paramType) : ParamType(paramType) {}

    SCParamType ParamType;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
