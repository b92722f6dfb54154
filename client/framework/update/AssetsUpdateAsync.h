#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/framework/CheckProcedure.h"
#include "client/framework/update/HotfixUpdate.h"
#include "client/framework/update/UpdateListDownloader.h"

namespace Telvo::APPFramework::Core {

/// One run of an update: loads what the check found, keeps the device's version list true while files arrive,
/// and ends with the network's list. Main thread only.
class AssetsUpdateAsync : public Utility::CheckProcedure,
                          public std::enable_shared_from_this<AssetsUpdateAsync> {
public:
    explicit AssetsUpdateAsync(std::shared_ptr<HotfixUpdate> checkUpdate);
    ~AssetsUpdateAsync() override {
        m_CurrentWorkEnumerator.Stop();
        FinishSaving();
    }

    /// Empty until the end, and after a success.
    std::string ErrorMessage;

    void Start();
    /// Blocks until no thread touches a file any more. The run never counts as done.
    void Stop();
    void StopAsync(std::function<void()> onStopEnd);
    /// Once all is loaded, there is only the list to write, and the disk may take its time.
    bool Busy() const {
        return m_CurrentLoader && !m_isDone && (m_CurrentLoader->Busy() || m_CurrentLoader->IsDone());
    }

private:
    /// What the worker threads have said since the last frame.
    struct Reports {
        std::mutex lock;
        std::unordered_map<std::string, float> progress;
        std::vector<std::string> arrived;
        /// Apply() is on its way.
        bool queued = false;
    };
    /// What the device's list says of this update before it replaces the first file: without it, nobody could
    /// tell later that files of two versions lie there. An update that replaces none leaves no trace.
    struct Beginning {
        std::mutex lock;
        std::function<void()> note;
        std::atomic<bool> noted{false};
    };

    engine::Task<> StartUpdate();
    void Begin();
    void Listen();
    /// Takes over the reports.
    void Apply();
    /// Writes the device's list, for all files that have arrived since the last time. While that is under
    /// way, others wait for their turn.
    void SaveList();
    /// Until the running writing is over.
    engine::Task<> AwaitSaving();
    /// The same without other frames meanwhile.
    void FinishSaving();
    void CountProgress();
    engine::Task<> End();
    /// Notes what arrived before the stop.
    static engine::Task<> EndStop(std::shared_ptr<AssetsUpdateAsync> self, std::function<void()> onStopEnd);

    const std::shared_ptr<HotfixUpdate> _updateContent;
    std::shared_ptr<UpdateListDownloader> m_CurrentLoader;
    engine::TaskHandle m_CurrentWorkEnumerator;

    const std::shared_ptr<Reports> reports = std::make_shared<Reports>();
    std::shared_ptr<Beginning> m_beginning;
    /// Bytes of the files that are under way, by key, and their sum.
    std::unordered_map<std::string, int64_t> downloadProgress;
    int64_t m_underWay = 0;
    /// The list on the device lacks something; and the writing that is under way.
    bool m_unsaved = false;
    std::shared_ptr<engine::BackgroundWork<void>> m_saving;
    /// The last failure to write the device's list.
    std::string fileErr;
    bool m_diskFull = false;
};

}  // namespace Telvo::APPFramework::Core
