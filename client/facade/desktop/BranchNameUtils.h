#pragma once

#include <functional>
#include <string>

inline namespace OwnSymbols {

/// From which branch the client was built; a small file of the shipped data says it.
class BranchNameUtils {
public:
    /// Empty when it isn't known.
    static void GetBranchName(std::function<void(const std::string&)> onFinish);
    /// For the build: writes that file.
    static void SetBranchName(const std::string& branchName);
};

}  // namespace OwnSymbols
