#include "client/facade/desktop/BranchNameUtils.h"

#include "client/facade/scene/AssetsCenter.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/PathUtils.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

namespace {

/// Returns the file's path or a URL that begins with "file://", depending on the platform.
std::string BranchFileLocation() {
    return Telvo::APPFramework::Utility::PathUtils::GetStreamingFilePath("branchname.txt");
}

/// Returns the short form of a branch's name: "master", "release", or the name of the feature.
std::string LabelOf(const std::string& branch) {
    for (const char* kind : {"master", "release"}) {
        if (branch.starts_with(kind)) return kind;
    }
    if (!branch.starts_with("feature")) return "unknown branch";

    // Such branches are named "feature/<author>/<feature>".
    const std::vector<std::string> parts = engine::Split(branch, "/");
    return parts.size() == 3 ? parts[2] : "unknown feature";
}

}  // namespace

void BranchNameUtils::GetBranchName(std::function<void(const std::string&)> onFinish) {
    auto onResponse = [onFinish = std::move(onFinish)](const engine::HttpAnswer& response) {
        if (onFinish) onFinish(response.body);
    };
    try {
        AssetsCenter::Instance()->LoadAssetsAsync(/*headers=*/{}, BranchFileLocation(),
                                                  std::move(onResponse));
    } catch (const std::exception& error) {
        Telvo::APPFramework::Utility::LoggerUtils::LogError(error.what());
    }
}

void BranchNameUtils::SetBranchName(const std::string& branchName) {
    engine::files::Write(engine::ReplaceAll(BranchFileLocation(), "file://", ""), LabelOf(branchName));
}
