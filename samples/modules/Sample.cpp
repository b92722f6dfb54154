// A small script module with an example of everything that such a module can contain.

#include "engine/base/Log.h"
#include "engine/script/ModuleTable.h"

namespace Sample {

/// Entry points, which the client calls by name.
class Main {
public:
    static void DllLoaded() { engine::LogInfo("Edition {0} is loaded", EDITION); }
    static void Start(int platform) { engine::LogInfo("Start {0} on platform {1}", ++Starts(), platform); }
    static void StartCustom(int platform, int mode) {
        engine::LogInfo("Start on {0} in mode {1}", platform, mode);
    }

    BOOST_DESCRIBE_CLASS(Main, (), (DllLoaded, Start, StartCustom), (), ())

private:
    static int& Starts() {
        static int starts = 0;
        return starts;
    }
};

/// A component that scene data can refer to by name.
class Lantern : public engine::Component {
public:
    float brightness = EDITION;
    engine::Ref<engine::SceneObject> hook;

    std::string Colour() const { return m_colour; }
    void SetColour(const std::string& colour) { m_colour = colour; }
    void Light(float value) { brightness = value; }

    BOOST_DESCRIBE_CLASS(Lantern, (engine::Component), (brightness, hook, Colour, SetColour, Light), (), ())

private:
    std::string m_colour = "red";
};

/// A class that the client can instantiate by its name.
class Note : public engine::ScriptObject {
public:
    std::string text;

    void Add(const std::string& more) { text += more; }

    BOOST_DESCRIBE_CLASS(Note, (), (text, Add), (), ())
};

}  // namespace Sample

SCRIPT_MODULE("Sample", table) {
    table.Add<Sample::Main>();
    table.Add<Sample::Lantern>().Annotate("Colour", "Saved").Annotate("brightness", "Saved");
    table.Add<Sample::Note>();
    table.fetchers = {std::string("first"), 2};
}
