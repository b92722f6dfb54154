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
    /// Starts the parts in the order in which they run in a frame.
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
        // The other parts have nothing to stop.
        web::Stop();
        media::Stop();
        render::Stop();
        audio::Stop();
    }
};

/// Quits the client when it has run for this time.
void QuitAfter(Application& application, double seconds) {
    application.AddStep(FrameMoment::FrameEnd, [&application, seconds] {
        if (application.clock.RealTime() >= seconds) application.Quit();
    });
}

/// Makes Ctrl-C quit the client at the end of the frame, as closing the window does. A second Ctrl-C kills
/// the process at once.
void QuitOnSignals(Application& application) {
    // The flag is static because a signal handler can't have captures.
    static std::atomic<bool> isAskedToQuit{false};
    struct sigaction action {};
    action.sa_handler = [](int) { isAskedToQuit = true; };
    // SA_RESETHAND: the second signal has its default effect, which kills the process. SA_RESTART: system
    // calls that the first signal interrupts go on.
    action.sa_flags = SA_RESETHAND | SA_RESTART;
    for (const int signal : {SIGINT, SIGTERM}) sigaction(signal, &action, nullptr);
    application.AddStep(FrameMoment::FrameEnd, [&application] {
        if (isAskedToQuit) application.Quit();
    });
}

/// Runs the script of `robot`, which uses the client as a user would. Quits the client when a step fails and,
/// if `quitAfter` is true, also after the last step.
void RunRobot(Application& application, ui::Robot& robot, bool quitAfter) {
    // The robot's input arrives at the same moment of the frame as that of real devices.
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

/// Opens a scene. If that fails, sets `failure` to the reason and quits the client. `failure` must exist
/// until the client has quit.
void OpenScene(Application& application, const std::string& name, std::string& failure) {
    const auto load = Catalog::OfClient().LoadScene(name, SceneMode::Single);
    load->Then([&application, &failure, name](LoadRequest& scene) {
        if (scene.Status() != LoadStatus::Failed) return;
        failure = Format("The scene {0} can't be opened: {1}", name, scene.Error());
        application.Quit();
    });
}

/// Runs the client until it quits. Throws an error if its first scene can't be opened, or if a step of the
/// robot's script fails.
void Run(const Settings& settings) {
    std::optional<ui::Robot> robot;
    const bool hasScript = !settings.robot.empty();
    // In a headless or scripted client, a robot takes the user's place: it agrees to the terms and signs in.
    if (settings.headless || hasScript)
        robot.emplace(hasScript ? files::Read(settings.robot) : "", DefaultRobotScript());
    // Set by OpenScene() if the first scene can't be opened.
    std::string sceneFailure;

    Application application;
    QuitOnSignals(application);
    // While the engine starts, log only warnings and errors.
    if (settings.log != "always") Logger::Shared().SetFilter(Severity::Warning);
    const Engine engine(application);
    Logger::Shared().SetFilter(Severity::Log);

    Telvo::Zuzi::QEL::RegisterClient();
    RegisterSamples();
    // For a phone, this only simulates the gyroscope.
    if (GetBuildProfile() != BuildProfile::Desktop) SimulatedHeadset::Start(application);
    if (!settings.trace.empty()) TraceMessages(application, settings.trace);
    if (settings.seconds > 0) QuitAfter(application, settings.seconds);
    // A headless client has no window that the user could close. So it quits after its script, unless the
    // settings limit its time.
    const bool quitsAfterScript = hasScript && settings.headless && settings.seconds == 0;
    if (robot) RunRobot(application, *robot, quitsAfterScript);
    OpenScene(application, settings.scene.empty() ? "Boot" : settings.scene, sceneFailure);
    application.Run();

    if (!sceneFailure.empty()) throw std::runtime_error(sceneFailure);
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
