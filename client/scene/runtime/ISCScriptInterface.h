#pragma once

#include <functional>

#include "client/scene/description/SCPropertyModel.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// What a script class implements to hear its parameters' values. Scripts are components of one script
/// module, and a parameter is a public member of the class:
///
///     SCRIPT_MODULE("Telvo.Zuzi.QEL.SCScripts", table) {
///         table.Add<Demo::Lamp>().Mark("speed", SCComponentParamAttribute);
///     }
class ISCScriptInterface {
public:
    using OnComplete = std::function<void(int32_t errorCode)>;

    virtual ~ISCScriptInterface() = default;
    /// Scenes need no answer: `onComplete` may be none.
    virtual void UpdateScriptValue(const std::string& varName, const SCValue& varValue,
                                   const OnComplete& onComplete) = 0;
};

/// Marks a member whose value is saved with the scene.
constexpr const char* SCComponentParamAttribute = "SCComponentParamAttribute";

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
