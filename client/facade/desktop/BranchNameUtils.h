#pragma once

#include <functional>
#include <string>

inline namespace OwnSymbols {

/// Reads and writes a small shipped file with the name of the source branch from which the client was built.
class BranchNameUtils {
public:
    /// Reads the name of the source branch from which the client was built, and passes it to `onFinish`. The
    /// name is empty if its file can't be read. If reading can't even start, logs an error and never calls
    /// `onFinish`.
    static void GetBranchName(std::function<void(const std::string&)> onFinish);
    /// Writes a short form of `branchName` to the shipped file: "master" for "master-2.1", for example. The
    /// client itself never calls this.
    static void SetBranchName(const std::string& branchName);
};

}  // namespace OwnSymbols
