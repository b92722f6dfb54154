#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/framework/CheckProcedure.h"

// What the update before the first world waits for: answers of the cloud configuration, and the user's.

namespace Telvo::Zuzi::QEL::HotFix {

class HotfixCheckProcedure : public APPFramework::Utility::CheckProcedure {
public:
    const std::string& Error() const { return error; }
    bool HasError() const { return !error.empty(); }

protected:
    std::string error;
};

/// Reads which packages must be there: {"resourceDirs":["home"]}. Anything else means none.
class CheckPreloadSpace : public HotfixCheckProcedure,
                          public std::enable_shared_from_this<CheckPreloadSpace> {
public:
    /// Asks at once.
    static std::shared_ptr<CheckPreloadSpace> Create();

    std::optional<std::vector<std::string>> resourceDirs;

private:
    void Read(const std::string& text);
};

/// Waits until the first configurations have come.
class CheckInitDataReady : public HotfixCheckProcedure {
public:
    CheckInitDataReady();
    ~CheckInitDataReady() override { m_poll.Stop(); }

private:
    engine::Task<> Poll();

    engine::TaskHandle m_poll;
};

/// Reads where the client's own package comes from. Without a configuration, or when that names a place that
/// the environment table has no packages in, it isn't updated.
class CheckMainRes : public HotfixCheckProcedure, public std::enable_shared_from_this<CheckMainRes> {
public:
    static std::shared_ptr<CheckMainRes> Create();

    std::string hotFixUrl;
};

/// Tells the user what went wrong. The update waits until one of the two is called.
class HotfixUpdateError : public HotfixCheckProcedure {
public:
    HotfixUpdateError(int nRetryTimes, std::string errorMessage)
        : nRetryTimes(nRetryTimes), errorMessage(std::move(errorMessage)) {}

    int RetryTimes() const { return nRetryTimes; }
    void SetRetryTimes(int times) { nRetryTimes = times; }
    void StartRetry() { m_isDone = true; }
    /// Quits the application.
    void StopUpdate();

private:
    int nRetryTimes;

public:
    const std::string errorMessage;
};

/// Offers the update to the user. Sizes are in kilobytes.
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
