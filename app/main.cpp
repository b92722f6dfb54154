#include <signal.h>

#include <atomic>
#include <cstdio>
#include <exception>
#include <optional>

#include "app/Checks.h"
#include "app/Trace.h"
#include "client/entrance/Client.h"
#include "engine/assets/Content.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Platform.h"
#include "engine/input/Input.h"
#include "engine/input/Robot.h"
#include "engine/input/ScriptedHeadset.h"
#include "engine/media/VideoPlayer.h"
#include "engine/media/web/WebPage.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Ui.h"
#include "samples/Samples.h"

namespace {

using namespace engine;

/// The engine's parts in the order in which their work comes in a frame.
struct Engine {
    explicit Engine(Application& application) {
        assets::Start(application);
        input::Start(application);
        physics::Start(application);
        animation::Start(application);
        ui::Start(application);
        render::Start(application);
        audio::Start(application);
        media::Start(application);
        web::Start(application);
    }
    ~Engine() {
        web::Stop();
        media::Stop();
        render::Stop();
        audio::Stop();
    }
};

void QuitAfter(Application& application, double seconds) {
    application.AddStep(FrameMoment::FrameEnd, [&application, seconds] {
        if (application.clock.RealTime() >= seconds) application.Quit();
    });
}

/// Ctrl-C ends the client as its window's button does; a second one doesn't wait for the frame's end.
void QuitOnSignals(Application& application) {
    static std::atomic<bool> told{false};
    struct sigaction action {};
    action.sa_handler = [](int) { told = true; };
    action.sa_flags = SA_RESETHAND | SA_RESTART;
    for (const int signal : {SIGINT, SIGTERM}) sigaction(signal, &action, nullptr);
    application.AddStep(FrameMoment::FrameEnd, [&application] {
        if (told) application.Quit();
    });
}

/// Ends the client with a step that fails; after the last one too, when nobody looks on and no time was set.
void Follow(Application& application, ui::Robot& robot, bool quitAfter) {
    application.AddStep(FrameMoment::Devices, [&application, &robot, quitAfter] {
        robot.Step();
        if (robot.Done() && (quitAfter || !robot.Failure().empty())) application.Quit();
    });
}

/// What a user without wishes does on the way to the square.
std::string UsualSteps() {
    const std::string file = folders::Content() + "/config/usual.robot";
    return files::Exists(file) ? files::Read(file) : "";
}

/// Ends the client when the scene can't be opened, and says why in `failure`.
void OpenScene(Application& application, const std::string& name, std::string& failure) {
    const auto load = Catalog::Internal().LoadScene(name, SceneMode::Single);
    load->Then([&application, &failure, name](Loading& scene) {
        if (scene.Status() != LoadStatus::Failed) return;
        failure = Format("The scene {0} can't be opened: {1}", name, scene.Error());
        application.Quit();
    });
}

void Run(const Settings& settings) {
    std::optional<ui::Robot> robot;
    const bool hasScript = !settings.robot.empty();
    // Nobody is there to agree and to sign in.
    if (settings.headless || hasScript)
        robot.emplace(hasScript ? files::Read(settings.robot) : "", UsualSteps());
    std::string failure;

    Application application;
    QuitOnSignals(application);
    // The terminal hears of a start only what goes wrong.
    if (settings.log != "always") Logger::Shared().SetFilter(Severity::Warning);
    const Engine engine(application);
    Logger::Shared().SetFilter(Severity::Log);
    Telvo::Zuzi::QEL::RegisterClient();
    RegisterSamples();
    if (GetBuildProfile() != BuildProfile::Desktop) ScriptedHeadset::Start(application);
    if (!settings.trace.empty()) TraceMessages(application, settings.trace);
    if (settings.seconds > 0) QuitAfter(application, settings.seconds);
    if (robot) Follow(application, *robot, hasScript && settings.headless && settings.seconds == 0);
    OpenScene(application, settings.scene.empty() ? "Boot" : settings.scene, failure);
    application.Run();

    if (!failure.empty()) throw std::runtime_error(failure);
    if (robot) robot->End();
    if (!settings.picture.empty()) render::SavePicture(settings.picture);
    if (robot && !robot->Failure().empty()) throw std::runtime_error(robot->Failure());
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
        CheckSettings(settings);
        ChooseUser(settings);
        Run(settings);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
