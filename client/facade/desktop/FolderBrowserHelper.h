#pragma once

#include <functional>
#include <string>

inline namespace OwnSymbols {

/// Shows the desktop's own dialogs for choosing files and folders. If a dialog can't be shown, the result is
/// the same as if the user had cancelled it.
///
///     FolderBrowserHelper::SelectFile(Show, nullptr, "", FolderBrowserHelper::IMAGEFILTER);
class FolderBrowserHelper {
public:
    using Callback = std::function<void(const std::string& path)>;

    // Filters for SelectFile(): a name and a list of patterns, separated by a NUL character.
    static const std::string IMAGEFILTER, ALLFILTER;

    /// Returns whether zenity or kdialog is installed, the programs that show the dialogs.
    static bool HasDialogs();
    /// Opens a dialog in which the user chooses a file, and returns at once. Later, one of the callbacks gets
    /// the path: `fileExistsCallback` if the file exists, otherwise `fileNotExistsCallback`. The path is
    /// empty if the user has cancelled, or if another file dialog was still open.
    static void SelectFile(Callback fileExistsCallback, Callback fileNotExistsCallback,
                           const std::string& fileName, const std::string& filter);
    /// Lets the user choose a folder and returns its path, or an empty text if the user cancels. Blocks the
    /// main thread until then, so no frames are drawn.
    static std::string GetPathFromWindowsExplorer(const std::string& dialogtitle);
    /// Opens an existing folder in the desktop's file manager.
    static void OpenFolder(const std::string& path);
};

}  // namespace OwnSymbols
