#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

/// Other programs on this machine. They get their arguments as they are: no shell reads them.
///
///     const auto chosen = programs::Ask({"zenity", "--file-selection"});
///     if (chosen.succeeded) Open(chosen.output);
namespace engine::programs {

/// The first word is the program, looked for where the system has them. Doesn't wait for its end. False, with
/// a log line, when it can't be started. `failed` runs on a thread of its own when it ends with another
/// answer than 0.
bool Start(std::vector<std::string> command, std::function<void()> failed = nullptr);

struct Answer {
    /// It ran, and ended with 0.
    bool succeeded = false;
    /// What it wrote, without the last line break.
    std::string output;
};
/// A program that was asked, and works while the client goes on. It ends with this object.
class Question {
public:
    explicit Question(std::vector<std::string> command);
    ~Question();
    Question(const Question&) = delete;
    Question& operator=(const Question&) = delete;

    /// Doesn't wait.
    bool Answered() { return Listen(false); }
    /// Waits for its end.
    Answer Result();

private:
    bool Listen(bool waits);

    int m_process = 0, m_output = -1;
    Answer m_answer;
};
/// Waits for its end.
inline Answer Ask(std::vector<std::string> command) { return Question(std::move(command)).Result(); }

/// Whether there is such a program.
bool Exists(const std::string& program);

}  // namespace engine::programs
