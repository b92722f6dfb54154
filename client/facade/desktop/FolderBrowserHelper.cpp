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

/// Splits a filter such as "Images\0*.jpg;*.png" into its name and its patterns. The patterns get a form that
/// both zenity and kdialog accept. "*.*" becomes "*", so that it also matches files without a dot.
std::pair<std::string, std::string> ReadFilter(const std::string& filter) {
    const std::vector<std::string> parts = engine::Split(filter, "\0"sv);
    std::string patterns = parts.size() > 1 ? parts[1] : "*.*";
    patterns = engine::ReplaceAll(patterns, "*.*", "*");
    patterns = engine::ReplaceAll(patterns, ";", " ");
    return {parts.front(), patterns};
}

using Command = std::vector<std::string>;

/// Returns the command whose program is installed. If both programs are installed, or neither of them,
/// returns `zenity`.
const Command& ChooseInstalled(const Command& zenity, const Command& kdialog) {
    const bool hasOnlyKdialog = programs::Exists(kdialog.front()) && !programs::Exists(zenity.front());
    return hasOnlyKdialog ? kdialog : zenity;
}

Command FileDialogCommand(const std::string& fileName, const std::string& filter) {
    const auto [name, patterns] = ReadFilter(filter);
    const std::string startPath = (std::filesystem::path(PicturesFolder()) / fileName).string();
    const std::string title = "选择文件";
    // Also add the patterns in capitals: cameras name their files "IMG.JPG", and zenity's filter is
    // case-sensitive.
    const std::string allPatterns = patterns + " " + engine::ToUpper(patterns);
    const Command zenity{"zenity", "--file-selection", "--title=" + title, "--filename=" + startPath,
                         "--file-filter=" + name + " | " + allPatterns};
    const Command kdialog{"kdialog", "--title", title, "--getopenfilename", startPath, patterns + "|" + name};
    return ChooseInstalled(zenity, kdialog);
}

using Callback = FolderBrowserHelper::Callback;

/// Waits until the user has closed the dialog, then passes the path to one of the callbacks. Without a
/// dialog, the result is the same as if the user had cancelled it.
engine::Task<> AwaitChoice(std::shared_ptr<programs::Process> dialog, Callback onFileExists,
                           Callback onFileMissing) {
    // Without a dialog, wait for one frame: callbacks never run before SelectFile() has returned.
    do {
        co_await engine::NextFrame();
    } while (dialog && !dialog->HasEnded());

    const programs::ProcessResult result = dialog ? dialog->Result() : programs::ProcessResult();
    // Release the dialog before the callback runs, so that the callback can open another dialog.
    dialog = nullptr;

    const std::string path = result.succeeded ? result.output : "";
    std::error_code ignoredError;
    const bool exists = !path.empty() && std::filesystem::is_regular_file(path, ignoredError);
    const Callback& callback = exists ? onFileExists : onFileMissing;
    if (callback) callback(path);
}

}  // namespace

bool FolderBrowserHelper::HasDialogs() { return programs::Exists("zenity") || programs::Exists("kdialog"); }

void FolderBrowserHelper::SelectFile(Callback fileExistsCallback, Callback fileNotExistsCallback,
                                     const std::string& fileName, const std::string& filter) {
    // Only one dialog can be open at a time. If there is one already, `dialog` stays null, and the callback
    // gets an empty path, as if the user had cancelled.
    static std::weak_ptr<programs::Process> openDialog;
    std::shared_ptr<programs::Process> dialog;
    if (openDialog.expired()) {
        dialog = std::make_shared<programs::Process>(FileDialogCommand(fileName, filter));
        openDialog = dialog;
    }

    // Run the task on CoroutineVask, which survives scene changes. So the dialog stays open until the user
    // has chosen a file or the client ends.
    Telvo::VR::Vask::CoroutineVask::Instance()->StartTask(
        AwaitChoice(std::move(dialog), std::move(fileExistsCallback), std::move(fileNotExistsCallback)));
}

std::string FolderBrowserHelper::GetPathFromWindowsExplorer(const std::string& dialogtitle) {
    const Command zenity{"zenity", "--file-selection", "--directory", "--title=" + dialogtitle};
    const Command kdialog{"kdialog", "--title", dialogtitle, "--getexistingdirectory"};
    const programs::ProcessResult result = programs::Run(ChooseInstalled(zenity, kdialog));
    return result.succeeded ? result.output : "";
}

void FolderBrowserHelper::OpenFolder(const std::string& path) {
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::canonical(path, error);
    if (error || !std::filesystem::is_directory(folder)) {
        engine::LogError("The folder to show doesn't exist");
        return;
    }
    programs::Start({"xdg-open", folder.string()});
}
