#include "client/facade/desktop/FolderBrowserHelper.h"

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/device/Programs.h"
#include "engine/scene/MainThreadQueue.h"

using namespace std::literals;
namespace programs = engine::programs;

const std::string FolderBrowserHelper::IMAGEFILTER = "图片文件(*.jpg;*.png)\0*.jpg;*.png"s;
const std::string FolderBrowserHelper::ALLFILTER = "所有文件(*.*)\0*.*"s;

namespace {

/// Where the user keeps pictures; may be empty.
std::string PicturesFolder() {
    if (programs::Exists("xdg-user-dir")) return programs::Ask({"xdg-user-dir", "PICTURES"}).output;
    const char* home = std::getenv("HOME");
    return home ? home : "";
}

/// A filter's name, and its patterns as both dialogs want them. "*.*" means all files, also those without a
/// dot.
std::pair<std::string, std::string> ReadFilter(const std::string& filter) {
    const std::vector<std::string> parts = engine::Split(filter, "\0"sv);
    const std::string patterns = parts.size() > 1 ? parts[1] : "*.*";
    return {parts.front(), engine::ReplaceAll(engine::ReplaceAll(patterns, "*.*", "*"), ";", " ")};
}

/// Whichever of the two is installed.
programs::Answer Choose(const std::vector<std::string>& zenity, const std::vector<std::string>& kdialog) {
    if (programs::Exists(zenity.front())) return programs::Ask(zenity);
    if (programs::Exists(kdialog.front())) return programs::Ask(kdialog);
    engine::LogError("Neither {0} nor {1} is installed", zenity.front(), kdialog.front());
    return {};
}

/// Empty when nothing was chosen.
std::string ChooseFile(const std::string& fileName, const std::string& filter) {
    const auto [name, patterns] = ReadFilter(filter);
    const std::string start = (std::filesystem::path(PicturesFolder()) / fileName).string();
    const std::string title = "选择文件";
    const programs::Answer answer =
        Choose({"zenity", "--file-selection", "--title=" + title, "--filename=" + start,
                "--file-filter=" + name + " | " + patterns},
               {"kdialog", "--title", title, "--getopenfilename", start, patterns + "|" + name});
    return answer.succeeded ? answer.output : "";
}

}  // namespace

bool FolderBrowserHelper::HasDialogs() { return programs::Exists("zenity") || programs::Exists("kdialog"); }

void FolderBrowserHelper::SelectFile(Callback fileExistsCallback, Callback fileNotExistsCallback,
                                     const std::string& fileName, const std::string& filter) {
    // The user takes as long as it takes, so no thread for short work may wait.
    std::thread([=] {
        std::string path;
        engine::Guarded("File dialog", [&] { path = ChooseFile(fileName, filter); });
        std::error_code error;
        const bool exists = !path.empty() && std::filesystem::is_regular_file(path, error);
        engine::MainThreadQueue::Get().Queue(
            [path, tell = exists ? fileExistsCallback : fileNotExistsCallback] {
                if (tell) tell(path);
            });
    }).detach();
}

std::string FolderBrowserHelper::GetPathFromWindowsExplorer(const std::string& dialogtitle) {
    const programs::Answer answer =
        Choose({"zenity", "--file-selection", "--directory", "--title=" + dialogtitle},
               {"kdialog", "--title", dialogtitle, "--getexistingdirectory"});
    return answer.succeeded ? answer.output : "";
}

void FolderBrowserHelper::OpenFolder(const std::string& path) {
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::canonical(path, error);
    if (error || !std::filesystem::is_directory(folder))
        return engine::LogError("There is no such folder to show");
    programs::Start({"xdg-open", folder.string()});
}
