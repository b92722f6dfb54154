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

/// Starts a program and returns its process id, or 0 if that fails. Its standard output goes to the file
/// descriptor `output`. If `output` is negative, everything that the program writes is discarded.
pid_t Spawn(std::vector<std::string>& command, int output) {
    std::vector<char*> arguments;
    for (std::string& word : command) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    if (output >= 0) posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    for (const int own : {STDOUT_FILENO, STDERR_FILENO}) {
        if (output < 0) posix_spawn_file_actions_addopen(&files, own, "/dev/null", O_WRONLY, 0);
    }
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    pid_t process = 0;
    const int error = posix_spawnp(&process, arguments[0], &files, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    if (!error) return process;
    LogError("{0} can't be started: {1}", command.front(), std::generic_category().message(error));
    return 0;
}

}  // namespace

bool Start(std::vector<std::string> command, std::function<void()> failed) {
    const pid_t process = Spawn(command, -1);
    const auto wait = [process, failed = std::move(failed)] {
        int status = 0;
        if (waitpid(process, &status, 0) == process && status != 0 && failed) failed();
    };
    if (process) std::thread(wait).detach();
    return process != 0;
}

Process::Process(std::vector<std::string> command) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    m_process = Spawn(command, ends[1]);
    close(ends[1]);
    m_output = ends[0];
}

Process::~Process() {
    if (m_output >= 0) close(m_output);
    if (!m_process) return;
    kill(m_process, SIGKILL);
    waitpid(m_process, nullptr, 0);
}

/// Reads the program's output. Returns true once the program has ended. Blocks until then if `waits` is true.
bool Process::ReadOutput(bool waits) {
    while (m_output >= 0) {
        pollfd output{m_output, POLLIN, 0};
        if (!waits && poll(&output, 1, 0) <= 0) return false;
        char buffer[4096];
        const ssize_t count = read(m_output, buffer, sizeof buffer);
        if (count > 0) {
            m_result.output.append(buffer, static_cast<size_t>(count));
        } else {
            close(m_output);
            m_output = -1;
        }
    }
    int status = 0;
    if (!m_process) return true;
    if (waitpid(m_process, &status, waits ? 0 : WNOHANG) == 0) return false;
    m_process = 0;
    m_result.succeeded = WIFEXITED(status) && WEXITSTATUS(status) == 0;
    return true;
}

ProcessResult Process::Result() {
    ReadOutput(true);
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
