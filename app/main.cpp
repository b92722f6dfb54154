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
#include "engine/input/SimulatedHeadset.h"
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

/// Starts the engine's parts, and stops them in the destructor. Within a frame, the parts run in the order in
/// which they were started.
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

/// Makes Ctrl-C quit the client at the end of the frame, as closing the window does. A second Ctrl-C kills
/// the process at once.
void QuitOnSignals(Application& application) {
    static std::atomic<bool> isAskedToQuit{false};
    struct sigaction action {};
    action.sa_handler = [](int) { isAskedToQuit = true; };
    // SA_RESETHAND: the second signal has its default effect, which kills the process.
    action.sa_flags = SA_RESETHAND | SA_RESTART;
    for (const int signal : {SIGINT, SIGTERM}) sigaction(signal, &action, nullptr);
    application.AddStep(FrameMoment::FrameEnd, [&application] {
        if (isAskedToQuit) application.Quit();
    });
}

/// Runs the script of `robot`, which uses the client as a user would. Quits the client when a step fails and,
/// if `quitAfter` is true, also after the last step.
void RunRobot(Application& application, ui::Robot& robot, bool quitAfter) {
    application.AddStep(FrameMoment::Devices, [&application, &robot, quitAfter] {
        robot.Update();
        if (!robot.Done()) return;
        const bool hasFailed = !robot.Failure().empty();
        if (quitAfter || hasFailed) application.Quit();
    });
}

/// Returns the shipped script for the robot, which presses buttons in place of a user. The script agrees to
/// the terms and enters the square as a visitor.
std::string DefaultRobotScript() {
    const std::string file = folders::Content() + "/config/usual.robot";
    return files::Exists(file) ? files::Read(file) : "";
}

/// Opens a scene. If that fails, sets `failure` to the reason and quits the client.
void OpenScene(Application& application, const std::string& name, std::string& failure) {
    const auto load = Catalog::OfClient().LoadScene(name, SceneMode::Single);
    load->Then([&application, &failure, name](LoadRequest& scene) {
        if (scene.Status() != LoadStatus::Failed) return;
        failure = Format("The scene {0} can't be opened: {1}", name, scene.Error());
        application.Quit();
    });
}

void Run(const Settings& settings) {
    std::optional<ui::Robot> robot;
    const bool hasScript = !settings.robot.empty();
    // In a headless or scripted client, a robot takes the user's place: it agrees to the terms and signs in.
    if (settings.headless || hasScript)
        robot.emplace(hasScript ? files::Read(settings.robot) : "", DefaultRobotScript());
    // Why the first scene couldn't be opened.
    std::string failure;

    Application application;
    QuitOnSignals(application);
    // While the engine starts, log only warnings and errors.
    if (settings.log != "always") Logger::Shared().SetFilter(Severity::Warning);
    const Engine engine(application);
    Logger::Shared().SetFilter(Severity::Log);

    Telvo::Zuzi::QEL::RegisterClient();
    RegisterSamples();
    if (GetBuildProfile() != BuildProfile::Desktop) SimulatedHeadset::Start(application);
    if (!settings.trace.empty()) TraceMessages(application, settings.trace);
    if (settings.seconds > 0) QuitAfter(application, settings.seconds);
    // A headless client has no window that the user could close. So it quits after its script, unless the
    // settings limit its time.
    const bool quitsAfterScript = hasScript && settings.headless && settings.seconds == 0;
    if (robot) RunRobot(application, *robot, quitsAfterScript);
    OpenScene(application, settings.scene.empty() ? "Boot" : settings.scene, failure);
    application.Run();

    if (!failure.empty()) throw std::runtime_error(failure);
    // Steps of the script that are left now count as a failure.
    if (robot) robot->End();
    if (!settings.picture.empty()) render::SaveScreenshot(settings.picture);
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
        ReserveUserFolders(settings);
        Run(settings);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
