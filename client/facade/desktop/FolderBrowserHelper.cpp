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

/// Returns the user's picture folder, as the program xdg-user-dir reports it. Without this program, returns
/// the home folder, or an empty text if HOME isn't set.
std::string PicturesFolder() {
    if (programs::Exists("xdg-user-dir")) return programs::Run({"xdg-user-dir", "PICTURES"}).output;
    const char* home = std::getenv("HOME");
    return home ? home : "";
}

/// Returns the name and the patterns of a filter. The patterns get a form that both zenity and kdialog
/// accept. "*.*" becomes "*", so that it also matches files without a dot.
std::pair<std::string, std::string> ReadFilter(const std::string& filter) {
    const std::vector<std::string> parts = engine::Split(filter, "\0"sv);
    const std::string patterns = parts.size() > 1 ? parts[1] : "*.*";
    return {parts.front(), engine::ReplaceAll(engine::ReplaceAll(patterns, "*.*", "*"), ";", " ")};
}

using Command = std::vector<std::string>;

/// Returns the command whose program is installed. If both programs are installed, or neither of them,
/// returns `zenity`.
const Command& ChooseInstalled(const Command& zenity, const Command& kdialog) {
    return programs::Exists(kdialog.front()) && !programs::Exists(zenity.front()) ? kdialog : zenity;
}

Command FileDialogCommand(const std::string& fileName, const std::string& filter) {
    const auto [name, patterns] = ReadFilter(filter);
    const std::string start = (std::filesystem::path(PicturesFolder()) / fileName).string();
    const std::string title = "选择文件";
    // Also add the patterns in capitals: cameras name their files "IMG.JPG", and zenity's filter is
    // case-sensitive.
    const std::string both = patterns + " " + engine::ToUpper(patterns);
    return ChooseInstalled({"zenity", "--file-selection", "--title=" + title, "--filename=" + start,
                            "--file-filter=" + name + " | " + both},
                           {"kdialog", "--title", title, "--getopenfilename", start, patterns + "|" + name});
}

using Callback = FolderBrowserHelper::Callback;

engine::Task<> AwaitChoice(std::shared_ptr<programs::Process> dialog, Callback ofFile, Callback ofNone) {
    do {
        co_await engine::NextFrame();
    } while (dialog && !dialog->HasEnded());
    const programs::ProcessResult result = dialog ? dialog->Result() : programs::ProcessResult();
    // Release the dialog before the callback runs, so that the callback can open another dialog.
    dialog = nullptr;
    const std::string path = result.succeeded ? result.output : "";
    std::error_code error;
    const bool exists = !path.empty() && std::filesystem::is_regular_file(path, error);
    if (const Callback& tell = exists ? ofFile : ofNone) tell(path);
}

}  // namespace

bool FolderBrowserHelper::HasDialogs() { return programs::Exists("zenity") || programs::Exists("kdialog"); }

void FolderBrowserHelper::SelectFile(Callback fileExistsCallback, Callback fileNotExistsCallback,
                                     const std::string& fileName, const std::string& filter) {
    static std::weak_ptr<programs::Process> open;
    std::shared_ptr<programs::Process> dialog;
    if (open.expired())
        open = dialog = std::make_shared<programs::Process>(FileDialogCommand(fileName, filter));
    // Run the task on CoroutineVask, which survives scene changes. So the dialog stays open until the user
    // has chosen a file or the client ends.
    Telvo::VR::Vask::CoroutineVask::Instance()->StartTask(
        AwaitChoice(std::move(dialog), std::move(fileExistsCallback), std::move(fileNotExistsCallback)));
}

std::string FolderBrowserHelper::GetPathFromWindowsExplorer(const std::string& dialogtitle) {
    const programs::ProcessResult result =
        programs::Run(ChooseInstalled({"zenity", "--file-selection", "--directory", "--title=" + dialogtitle},
                                      {"kdialog", "--title", dialogtitle, "--getexistingdirectory"}));
    return result.succeeded ? result.output : "";
}

void FolderBrowserHelper::OpenFolder(const std::string& path) {
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::canonical(path, error);
    if (error || !std::filesystem::is_directory(folder))
        return engine::LogError("The folder to show doesn't exist");
    programs::Start({"xdg-open", folder.string()});
}
