#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/framework/CheckProcedure.h"

// Objects for which HotFixManager waits: responses from cloud control, which is the configuration server, and
// decisions of the user.

namespace Telvo::Zuzi::QEL::HotFix {

class HotfixCheckProcedure : public APPFramework::Utility::CheckProcedure {
public:
    const std::string& Error() const { return error; }
    bool HasError() const { return !error.empty(); }

protected:
    std::string error;
};

/// Asks cloud control which packages to preload. The response looks like {"resourceDirs":["home"]}. Any other
/// response means that there are none to preload.
class CheckPreloadSpace : public HotfixCheckProcedure,
                          public std::enable_shared_from_this<CheckPreloadSpace> {
public:
    /// Await the returned object, then read `resourceDirs`.
    static std::shared_ptr<CheckPreloadSpace> Create();

    std::optional<std::vector<std::string>> resourceDirs;

private:
    void ReadPackageList(const std::string& text);
};

/// Waits until cloud control has sent its first configurations. Reconnects if the connection is lost
/// meanwhile.
class CheckInitDataReady : public HotfixCheckProcedure {
public:
    CheckInitDataReady();
    ~CheckInitDataReady() override { m_poll.Stop(); }

private:
    engine::Task<> Poll();

    engine::TaskHandle m_poll;
};

/// Asks cloud control for the address of the client's own package. `hotFixUrl` stays empty if there is no
/// such configuration, or if the address doesn't belong to a known package server. In both cases, the package
/// isn't updated.
class CheckMainRes : public HotfixCheckProcedure, public std::enable_shared_from_this<CheckMainRes> {
public:
    /// Await the returned object, then read `hotFixUrl`.
    static std::shared_ptr<CheckMainRes> Create();

    std::string hotFixUrl;

private:
    void StoreAddress(const std::string& url);
};

/// An error of the update, which has to be shown to the user. The update waits until StartRetry() or
/// StopUpdate() is called.
class HotfixUpdateError : public HotfixCheckProcedure {
public:
    HotfixUpdateError(int retryTimes, std::string errorMessage)
        : retryTimes(retryTimes), errorMessage(std::move(errorMessage)) {}

    int RetryTimes() const { return retryTimes; }
    void SetRetryTimes(int times) { retryTimes = times; }
    void StartRetry() { m_isDone = true; }
    /// Quits the application.
    void StopUpdate();

private:
    int retryTimes;

public:
    const std::string errorMessage;
};

/// Asks the user whether to download an update. The update waits until StartUpdate() or CancelUpdate() is
/// called. `updateSize`: kilobytes that have to be downloaded. `totalSize`: size of the complete packages, in
/// kilobytes.
class UserChooseHotFixUpdate : public HotfixCheckProcedure {
public:
    UserChooseHotFixUpdate(float updateSize, float totalSize)
        : updateSize(updateSize), totalSize(totalSize) {}

    float UpdateSize() const { return updateSize; }
    void SetUpdateSize(float size) { updateSize = size; }
    float TotalSize() const { return totalSize; }
    void SetTotalSize(float size) { totalSize = size; }
    void StartUpdate() { m_isDone = true; }
    /// Quits the application.
    void CancelUpdate();

private:
    float updateSize, totalSize;
};

}  // namespace Telvo::Zuzi::QEL::HotFix
