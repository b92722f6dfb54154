#include "client/core/analytics/DataConfig.h"

#include "client/backend/HttpProtocol.h"
#include "client/core/analytics/DataCommon.h"
#include "client/core/analytics/DataUploader.h"
#include "client/core/analytics/JSONHelper.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::JsonData;

namespace {

// Used if the analytics server doesn't send these settings.
constexpr int32_t DefaultUploadMinutes = 30, DefaultRecordsPerRequest = 50, DefaultPauseSeconds = 10;

constexpr int64_t MillisecondsPerMinute = 60'000;

}  // namespace

engine::Task<> DataConfig::Request(DataCommon& common) {
    // Read the facts that the request contains.
    engine::CatchAndLog("Usage reports", [&] { common.InitConfigSwitch(); });

    JsonData request;
    request["sdk_ver"] = common.Json(common.ostrel_sdk_version);
    request["app_ver"] = common.Json(common.app_version);
    request["android_ver"] = common.Json(common.phone_os_version);
    request["os"] = common.Json(common.os_platform);
    const engine::HttpAnswer answer = co_await DataUploader::Post(
        RestApi::Protocol::HttpProtocol::DATA_UPLOAD_SWITCH_CONFIG(), JSONHelper::JsonEncode(request));

    if (!answer.Succeeded()) {
        OnRequestFailure(answer.error);
        co_return;
    }
    try {
        OnRequestSuccess(answer.body);
    } catch (const std::exception& error) {
        OnRequestFailure(error.what());
    }
}

void DataConfig::OnRequestFailure(const std::string& reason) {
    engine::LogInfo("Can't load the switches for usage reports, so all reports are on: {0}", reason);
    SetDefaultData();
}

/// Reads the settings in a response. The analytics server defines the numeric keys.
void DataConfig::OnRequestSuccess(const std::string& text) {
    const JsonData answer = JsonData::Parse(text);
    // The code can be a number or a text.
    const bool isAccepted = engine::ParseInteger<int32_t>(answer.At("code").ToString()) == 0;
    if (!isAccepted) throw engine::JsonError("The analytics server refused the request");

    const JsonData& data = answer.At("data");
    if (!data.IsObject()) throw engine::JsonError("The response has no switches");

    // Settings from earlier responses stay as they are.
    for (const auto& [key, value] : data.Members()) {
        if (!m_settings.Has(key)) m_settings.Set(key, value.ToString());
    }

    uploadTimeSpace = GetNumber("001001", DefaultUploadMinutes) * MillisecondsPerMinute;
    uploadNumberOnce = GetNumber("001002", DefaultRecordsPerRequest);
    uploadWaitTimeSpace = GetNumber("001003", DefaultPauseSeconds);

    const auto isOn = [this](const char* key) { return GetValue(key) == "1"; };
    switch_main = isOn("1094100");
    switch_daily = isOn("1094105");
    needIMEI = isOn("01001");
    needOAID = isOn("01002");
    needIDFA = isOn("01004");
    needIDFV = isOn("01005");
    needAppUUID = isOn("01006");
    needOs = isOn("01007");
}

/// Sets the values for a client that gets no settings from the server. The `need` flags, which tell what the
/// server wants to know about the device, stay unchanged.
void DataConfig::SetDefaultData() {
    switch_main = switch_daily = true;
    uploadTimeSpace = DefaultUploadMinutes * MillisecondsPerMinute;
    uploadNumberOnce = DefaultRecordsPerRequest;
    uploadWaitTimeSpace = DefaultPauseSeconds;

    // Switch on all reports that the server hasn't switched off before.
    for (const DataSource source : AllDataSources) {
        const std::string key = engine::ToText(source);
        if (!m_settings.Has(key)) m_settings.Set(key, "1");
    }
}

bool DataConfig::GetSwitch(DataSource source) const {
    const std::string* value = m_settings.Find(engine::ToText(source));
    if (!value) return false;

    // The daily report has a switch of its own. The main switch is for all others.
    const bool isDailyReport = source == DataSource::LOGID_1094105;
    if (isDailyReport) return switch_daily;
    return switch_main && *value == "1";
}

std::string DataConfig::GetValue(const std::string& key) const {
    const std::string* value = m_settings.Find(key);
    return value ? *value : "";
}

/// Returns the setting `key`, or `fallback` if it's absent or below 1. Throws a JsonError if it isn't a
/// number.
int32_t DataConfig::GetNumber(const std::string& key, int32_t fallback) const {
    const std::string* value = m_settings.Find(key);
    if (!value) return fallback;
    const auto number = engine::ParseInteger<int32_t>(*value);
    if (!number) throw engine::JsonError(key + " is no number");
    return *number > 0 ? *number : fallback;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
