#include "engine/device/Programs.h"

#include <fcntl.h>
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

/// 0 when it can't be started. What it writes goes to `output`, unless that is negative.
pid_t Spawn(std::vector<std::string>& command, int output) {
    std::vector<char*> arguments;
    for (std::string& word : command) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    if (output >= 0) posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    pid_t process = 0;
    const int error = posix_spawnp(&process, arguments[0], &files, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    if (!error) return process;
    LogError("{0} can't be started: {1}", command.front(), std::generic_category().message(error));
    return 0;
}

}  // namespace

bool Start(std::vector<std::string> command) {
    const pid_t process = Spawn(command, -1);
    if (process) std::thread([process] { waitpid(process, nullptr, 0); }).detach();
    return process != 0;
}

Answer Ask(std::vector<std::string> command) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return {};
    const pid_t process = Spawn(command, ends[1]);
    close(ends[1]);
    Answer answer;
    char buffer[4096];
    for (ssize_t count = 0; process && (count = read(ends[0], buffer, sizeof buffer)) > 0;)
        answer.output.append(buffer, static_cast<size_t>(count));
    close(ends[0]);
    if (!process) return {};
    int status = 0;
    waitpid(process, &status, 0);
    answer.succeeded = WIFEXITED(status) && WEXITSTATUS(status) == 0;
    if (answer.output.ends_with('\n')) answer.output.pop_back();
    return answer;
}

bool Exists(const std::string& program) {
    const char* path = std::getenv("PATH");
    for (const std::string& folder : Split(path ? path : "/usr/bin:/bin", ":")) {
        if (access((folder + "/" + program).c_str(), X_OK) == 0) return true;
    }
    return false;
}

}  // namespace engine::programs
