#pragma once

#include <cstdint>
#include <string>

#include "client/core/analytics/DataSource.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaCore {

struct DataCommon;

/// Which reports the collector wants, and how often.
class DataConfig {
public:
    bool switch_main = false, switch_daily = false;
    // Whether it wants to know these.
    bool needIMEI = false, needOAID = false, needIDFA = false, needIDFV = false, needAppUUID = false,
         needOs = false;
    /// Milliseconds between uploads.
    int64_t uploadTimeSpace = 0;
    /// Seconds of pause after each post.
    int32_t uploadWaitTimeSpace = 0;
    /// Records in one post.
    int32_t uploadNumberOnce = 0;

    /// Asks, for 5 seconds at most. Whatever doesn't answer well wants everything.
    engine::Task<> Request(DataCommon& common);
    bool GetSwitch(DataSource source) const;

private:
    void OnRequestSuccess(const std::string& text);
    void SetDefaultData();
    std::string GetValue(const std::string& key) const;
    /// `fallback` for an absent value and one below 1; throws a JsonError for what is no number.
    int32_t GetNumber(const std::string& key, int32_t fallback) const;

    /// What was told first holds for as long as the process lives.
    engine::OrderedMap<std::string, std::string> switchs;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
