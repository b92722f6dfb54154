#pragma once

#include "client/scene/runtime/ISCScriptInterface.h"
#include "engine/scene/SceneObject.h"

// What the market's components do. Their parameters come from the space's description.

namespace Market {

/// Puts each value into the member of that name, then shows what it means.
class Script : public engine::Component, public Telvo::Zuzi::QEL::SCSceneLoader::ISCScriptInterface {
public:
    void UpdateScriptValue(const std::string& varName,
                           const Telvo::Zuzi::QEL::SCSceneLoader::SCValue& varValue,
                           const OnComplete& onComplete) override;

    BOOST_DESCRIBE_CLASS(Script, (engine::Component), (), (), ())

protected:
    virtual void Show() {}
    void Write(const std::string& text) const;
};

/// One that does something in each frame. An error ends it, and the others go on.
class Moving : public Script {
public:
    void OnFrame() final;

    BOOST_DESCRIBE_CLASS(Moving, (Script), (), (), ())

protected:
    virtual void Move() = 0;
};

/// A stall with a name, wares and stripes in its own colour.
class Stall final : public Script {
public:
    std::string title, awning = "#FFFFFF";
    int32_t goods = 0;

    BOOST_DESCRIBE_CLASS(Stall, (Script), (title, awning, goods), (), ())

private:
    void Show() override;
};

/// What hangs there moves in the evening wind.
class Sway final : public Moving {
public:
    float degrees = 0;
    double seconds = 1;

    BOOST_DESCRIBE_CLASS(Sway, (Moving), (degrees, seconds), (), ())

private:
    void Move() override;
};

/// Lamps that pass from one colour to the next.
class Stage final : public Moving {
public:
    std::string title;
    double seconds = 1;

    BOOST_DESCRIBE_CLASS(Stage, (Moving), (title, seconds), (), ())

private:
    void Move() override;
    void Show() override { Write(title); }

    double m_next = 0;
};

}  // namespace Market
