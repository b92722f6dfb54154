#include "engine/device/Programs.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <system_error>
#include <thread>

#include "engine/base/Log.h"
#include "engine/base/Text.h"

namespace engine::programs {

namespace {

/// For Spawn(): discards everything that the program writes.
constexpr int NoOutput = -1;

/// Starts a program and returns its process id, or 0 if that fails. Its standard output goes to the file
/// descriptor `output`, and its error messages appear among the client's own. NoOutput discards both.
pid_t Spawn(std::vector<std::string>& command, int output) {
    std::vector<char*> arguments;
    for (std::string& word : command) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    if (output == NoOutput) {
        posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
        posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    } else {
        posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    }
    // The program mustn't inherit the client's other open files.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);

    pid_t process = 0;
    const int error = posix_spawnp(&process, arguments[0], &files, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    if (error) {
        LogError("{0} can't be started: {1}", command.front(), std::generic_category().message(error));
        return 0;
    }
    return process;
}

}  // namespace

bool Start(std::vector<std::string> command, std::function<void()> onFailure) {
    const pid_t process = Spawn(command, NoOutput);
    if (!process) return false;

    // The thread also prevents the ended program from staying behind as a zombie.
    const auto waitForEnd = [process, onFailure = std::move(onFailure)] {
        int status = 0;
        const bool hasEnded = waitpid(process, &status, 0) == process;
        const bool hasFailed = hasEnded && status != 0;
        if (hasFailed && onFailure) onFailure();
    };
    std::thread(waitForEnd).detach();
    return true;
}

/// Starts the program. If that's impossible, Result() will report that the program has failed.
Process::Process(std::vector<std::string> command) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    const int readEnd = ends[0], writeEnd = ends[1];

    m_processId = Spawn(command, writeEnd);
    // The program has its own copy of the write end. While another one is open, reading finds no end.
    close(writeEnd);
    m_outputPipe = readEnd;
}

/// Kills the program if it's still running.
Process::~Process() {
    if (m_outputPipe >= 0) close(m_outputPipe);
    if (!m_processId) return;
    kill(m_processId, SIGKILL);
    // Without this call, the system would keep the ended process as a zombie.
    waitpid(m_processId, nullptr, 0);
}

/// Reads the program's output. Returns true once the program has ended. Blocks until then if `waits` is true.
bool Process::ReadOutput(bool waits) {
    while (m_outputPipe >= 0) {
        if (!waits) {
            pollfd output{.fd = m_outputPipe, .events = POLLIN, .revents = 0};
            const bool canRead = poll(&output, 1, /*timeout=*/0) > 0;
            if (!canRead) return false;
        }

        char buffer[4096];
        const ssize_t count = read(m_outputPipe, buffer, sizeof buffer);
        if (count > 0) {
            m_result.output.append(buffer, static_cast<size_t>(count));
        } else {  // the end of the output
            close(m_outputPipe);
            m_outputPipe = -1;
        }
    }

    if (!m_processId) return true;  // it couldn't be started, or this function has already noticed its end
    // A program can close its output and go on running.
    int status = 0;
    const bool isRunning = waitpid(m_processId, &status, waits ? 0 : WNOHANG) == 0;
    if (isRunning) return false;
    m_processId = 0;
    m_result.succeeded = WIFEXITED(status) && WEXITSTATUS(status) == 0;
    return true;
}

ProcessResult Process::Result() {
    ReadOutput(/*waits=*/true);
    if (m_result.output.ends_with('\n')) m_result.output.pop_back();
    return std::move(m_result);
}

bool Exists(const std::string& program) {
    const char* path = std::getenv("PATH");
    for (const std::string& folder : Split(path ? path : "/usr/bin:/bin", ":")) {
        if (access((folder + "/" + program).c_str(), X_OK) == 0) return true;
    }
    return false;
}

}  // namespace engine::programs
