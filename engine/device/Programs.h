#pragma once

#include <string>
#include <vector>

/// Other programs on this machine. They get their arguments as they are: no shell reads them.
///
///     const auto chosen = programs::Ask({"zenity", "--file-selection"});
///     if (chosen.succeeded) Open(chosen.output);
namespace engine::programs {

/// The first word is the program, looked for where the system has them. Doesn't wait for its end. False, with
/// a log line, when it can't be started.
bool Start(std::vector<std::string> command);

struct Answer {
    /// It ran, and ended with 0.
    bool succeeded = false;
    /// What it wrote, without the last line break.
    std::string output;
};
/// Waits for its end.
Answer Ask(std::vector<std::string> command);

/// Whether there is such a program.
bool Exists(const std::string& program);

}  // namespace engine::programs
