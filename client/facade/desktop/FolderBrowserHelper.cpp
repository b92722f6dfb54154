#include "client/facade/desktop/FolderBrowserHelper.h"

#include <cstdlib>
#include <filesystem>
#include <memory>

#include "client/facade/scripts/XRBehaviour.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/device/Programs.h"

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

using Command = std::vector<std::string>;

/// Whichever is installed.
const Command& Either(const Command& zenity, const Command& kdialog) {
    return programs::Exists(kdialog.front()) && !programs::Exists(zenity.front()) ? kdialog : zenity;
}

Command FileDialog(const std::string& fileName, const std::string& filter) {
    const auto [name, patterns] = ReadFilter(filter);
    const std::string start = (std::filesystem::path(PicturesFolder()) / fileName).string();
    const std::string title = "选择文件";
    // Cameras write "JPG", which is another ending to zenity.
    const std::string both = patterns + " " + engine::ToUpper(patterns);
    return Either({"zenity", "--file-selection", "--title=" + title, "--filename=" + start,
                   "--file-filter=" + name + " | " + both},
                  {"kdialog", "--title", title, "--getopenfilename", start, patterns + "|" + name});
}

using Callback = FolderBrowserHelper::Callback;

engine::Task<> Tell(std::shared_ptr<programs::Question> dialog, Callback ofFile, Callback ofNone) {
    do {
        co_await engine::NextFrame();
    } while (dialog && !dialog->Answered());
    const programs::Answer answer = dialog ? dialog->Result() : programs::Answer();
    // Whoever hears of it may open the next one.
    dialog = nullptr;
    const std::string path = answer.succeeded ? answer.output : "";
    std::error_code error;
    const bool exists = !path.empty() && std::filesystem::is_regular_file(path, error);
    if (const Callback& tell = exists ? ofFile : ofNone) tell(path);
}

}  // namespace

bool FolderBrowserHelper::HasDialogs() { return programs::Exists("zenity") || programs::Exists("kdialog"); }

void FolderBrowserHelper::SelectFile(Callback fileExistsCallback, Callback fileNotExistsCallback,
                                     const std::string& fileName, const std::string& filter) {
    static std::weak_ptr<programs::Question> open;
    std::shared_ptr<programs::Question> dialog;
    if (open.expired()) open = dialog = std::make_shared<programs::Question>(FileDialog(fileName, filter));
    // It goes on in the next scene, and ends with the client.
    Telvo::VR::Vask::CoroutineVask::Instance()->StartTask(
        Tell(std::move(dialog), std::move(fileExistsCallback), std::move(fileNotExistsCallback)));
}

std::string FolderBrowserHelper::GetPathFromWindowsExplorer(const std::string& dialogtitle) {
    const programs::Answer answer =
        programs::Ask(Either({"zenity", "--file-selection", "--directory", "--title=" + dialogtitle},
                             {"kdialog", "--title", dialogtitle, "--getexistingdirectory"}));
    return answer.succeeded ? answer.output : "";
}

void FolderBrowserHelper::OpenFolder(const std::string& path) {
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::canonical(path, error);
    if (error || !std::filesystem::is_directory(folder))
        return engine::LogError("There is no such folder to show");
    programs::Start({"xdg-open", folder.string()});
}
