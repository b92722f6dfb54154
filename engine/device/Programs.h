#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

/// Runs other programs. They get their arguments unchanged, since no shell is involved.
///
///     const auto chosen = programs::Run({"zenity", "--file-selection"});
///     if (chosen.succeeded) Open(chosen.output);
namespace engine::programs {

/// Starts a program without waiting for its end. `command`: the program's name, which is searched in PATH,
/// followed by its arguments. If the program can't be started, logs that and returns false. If the program is
/// killed or ends with an exit code other than 0, `onFailure` is called on another thread.
bool Start(std::vector<std::string> command, std::function<void()> onFailure = nullptr);

struct ProcessResult {
    /// Whether the program has run and ended with exit code 0.
    bool succeeded = false;
    /// What the program has written to its standard output, without the last line break.
    std::string output;
};
/// Runs a program in the background and collects its output. The destructor kills it if it's still running.
class Process {
public:
    explicit Process(std::vector<std::string> command);
    ~Process();
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    /// Returns whether the program has ended. Doesn't block.
    bool HasEnded() { return ReadOutput(/*waits=*/false); }
    /// Blocks until the program has ended, and returns its result. Call this only once.
    ProcessResult Result();

private:
    bool ReadOutput(bool waits);

    /// Process id, or 0 if the program couldn't be started or has ended.
    int m_processId = 0;
    /// The pipe from which the program's output is read, or -1 if there is no more output.
    int m_outputPipe = -1;
    ProcessResult m_result;
};
/// Runs a program, blocks until it has ended, and returns its result.
inline ProcessResult Run(std::vector<std::string> command) { return Process(std::move(command)).Result(); }

/// Returns whether the program is installed in one of the folders of PATH.
bool Exists(const std::string& program);

}  // namespace engine::programs
