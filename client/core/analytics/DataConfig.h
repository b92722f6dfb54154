#pragma once

#include <cstdint>
#include <string>

#include "client/core/analytics/DataSource.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaCore {

struct DataCommon;

/// Settings that the analytics server sends: which usage reports it wants, and how often.
class DataConfig {
public:
    /// `switch_daily`: whether the server wants the daily report. `switch_main`: whether it wants any others.
    bool switch_main = false, switch_daily = false;
    // Whether the analytics server wants these facts about the device.
    bool needIMEI = false, needOAID = false, needIDFA = false, needIDFV = false, needAppUUID = false,
         needOs = false;
    /// Milliseconds between two uploads of the recorded reports.
    int64_t uploadTimeSpace = 0;
    /// Seconds to wait after each request of an upload.
    int32_t uploadWaitTimeSpace = 0;
    /// Maximum number of records in one request.
    int32_t uploadNumberOnce = 0;

    /// Requests the settings from the analytics server, with a timeout of 5 seconds. If the request fails or
    /// the response is invalid, switches on the daily report, and all others that the server hasn't switched
    /// off before.
    engine::Task<> Request(DataCommon& common);
    /// Returns whether the analytics server wants reports about `source`.
    bool GetSwitch(DataSource source) const;

private:
    void OnRequestSuccess(const std::string& text);
    void OnRequestFailure(const std::string& reason);
    void SetDefaultData();
    std::string GetValue(const std::string& key) const;
    int32_t GetNumber(const std::string& key, int32_t fallback) const;

    /// The server's settings by key. The first value for a key is kept; later responses don't change it.
    engine::OrderedMap<std::string, std::string> m_settings;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
