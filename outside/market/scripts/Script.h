#pragma once

#include "client/scene/runtime/ISCScriptInterface.h"
#include "engine/scene/SceneObject.h"

// Scripts of the published components: objects such as market stalls, which the description of a space can
// contain. The description also sets the components' parameters.

namespace Market {

/// Base class for the scripts of components. Stores each parameter in the member with the same name, then
/// calls Show().
class Script : public engine::Component, public Telvo::Zuzi::QEL::SCSceneLoader::ISCScriptInterface {
public:
    void UpdateScriptValue(const std::string& varName,
                           const Telvo::Zuzi::QEL::SCSceneLoader::SCValue& varValue,
                           const OnComplete& onComplete) override;

    BOOST_DESCRIBE_CLASS(Script, (engine::Component), (), (), ())

protected:
    virtual void Show() {}
    void SetBoardText(const std::string& text) const;
};

/// Base class for scripts that do something in each frame. If Animate() throws an exception, only this script
/// is disabled.
class Moving : public Script {
public:
    void OnFrame() final;

    BOOST_DESCRIBE_CLASS(Moving, (Script), (), (), ())

protected:
    virtual void Animate() = 0;
};

/// A market stall with a name, a colour for its stripes, and one of several kinds of goods.
class Stall final : public Script {
public:
    std::string title, awning = "#FFFFFF";
    int32_t goods = 0;

    BOOST_DESCRIBE_CLASS(Stall, (Script), (title, awning, goods), (), ())

private:
    void Show() override;
};

/// Lets the hanging parts of its object sway in the evening wind.
class Sway final : public Moving {
public:
    float degrees = 0;
    double seconds = 1;

    BOOST_DESCRIBE_CLASS(Sway, (Moving), (degrees, seconds), (), ())

private:
    void Animate() override;
};

/// A stage whose lamps fade from one colour to the next.
class Stage final : public Moving {
public:
    std::string title;
    double seconds = 1;

    BOOST_DESCRIBE_CLASS(Stage, (Moving), (title, seconds), (), ())

private:
    void Animate() override;
    void Show() override { SetBoardText(title); }

    /// Time in seconds at which the lamps get their next colour.
    double m_nextChange = 0;
};

}  // namespace Market
