#pragma once

#include <functional>
#include <string>

inline namespace OwnSymbols {

/// The desktop's own windows for files and folders. What fails counts as a choice that was cancelled.
///
///     FolderBrowserHelper::SelectFile(Show, nullptr, "", FolderBrowserHelper::IMAGEFILTER);
class FolderBrowserHelper {
public:
    using Callback = std::function<void(const std::string& path)>;

    // What may be chosen: a name, then the patterns, with a NUL between them.
    static const std::string IMAGEFILTER, ALLFILTER;

    /// Whether the desktop has such windows.
    static bool HasDialogs();
    /// Lets the user choose a file, and goes on meanwhile. The first hears of one that exists; the other one
    /// of a path where nothing is, and of an empty one when nothing was chosen. While the window is open,
    /// every further choice counts as cancelled.
    static void SelectFile(Callback fileExistsCallback, Callback fileNotExistsCallback,
                           const std::string& fileName, const std::string& filter);
    /// Waits for the user, and the picture stands still meanwhile. Empty when nothing was chosen.
    static std::string GetPathFromWindowsExplorer(const std::string& dialogtitle);
    /// Shows an existing folder.
    static void OpenFolder(const std::string& path);
};

}  // namespace OwnSymbols
