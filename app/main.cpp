#include <cstdio>
#include <exception>

#include "app/Trace.h"
#include "client/entrance/Client.h"
#include "engine/assets/Content.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"
#include "engine/ui/Ui.h"

namespace {

using namespace engine;

/// The engine's parts in the order in which their work comes in a frame.
void StartEngine(Application& application) {
    assets::Start(application);
    input::Start(application);
    physics::Start(application);
    animation::Start(application);
    ui::Start(application);
    render::Start(application);
    audio::Start(application);
}

void QuitAfter(Application& application, double seconds) {
    application.AddStep(FrameMoment::FrameEnd, [&application, seconds] {
        if (application.clock.RealTime() >= seconds) application.Quit();
    });
}

void Run(const Settings& settings) {
    Application application;
    StartEngine(application);
    Telvo::Zuzi::QEL::RegisterClient();
    if (!settings.trace.empty()) TraceMessages(application, settings.trace);
    if (settings.seconds > 0) QuitAfter(application, settings.seconds);
    LoadScene(settings.scene.empty() ? "Boot" : settings.scene, SceneMode::Single);
    application.Run();
    render::Stop();
    audio::Stop();
}

}  // namespace

int main(int count, char** arguments) {
    Settings& settings = Settings::Get();
    try {
        settings.ReadCommandLine({arguments + 1, arguments + count});
        if (settings.help) {
            std::fputs(Settings::Help().c_str(), stdout);
            return 0;
        }
        Run(settings);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
