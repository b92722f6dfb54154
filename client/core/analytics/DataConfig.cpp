#include "client/core/analytics/DataConfig.h"

#include "client/backend/HttpProtocol.h"
#include "client/core/analytics/DataCommon.h"
#include "client/core/analytics/DataUploader.h"
#include "client/core/analytics/JSONHelper.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::JsonData;

namespace {

constexpr int32_t DefaultMinutes = 30, DefaultRecords = 50, DefaultPause = 10;

}  // namespace

engine::Task<> DataConfig::Request(DataCommon& common) {
    engine::CatchAndLog("Usage reports", [&] { common.InitConfigSwitch(); });
    JsonData question;
    question["sdk_ver"] = common.Json(common.ostrel_sdk_version);
    question["app_ver"] = common.Json(common.app_version);
    question["android_ver"] = common.Json(common.phone_os_version);
    question["os"] = common.Json(common.os_platform);
    const engine::HttpAnswer answer = co_await DataUploader::Post(
        RestApi::Protocol::HttpProtocol::DATA_UPLOAD_SWITCH_CONFIG(), JSONHelper::JsonEncode(question));
    try {
        if (!answer.Succeeded()) throw engine::JsonError(answer.error);
        OnRequestSuccess(answer.body);
    } catch (const std::exception& error) {
        engine::LogInfo("Can't load the switches for usage reports, so all reports are on: {0}",
                        error.what());
        SetDefaultData();
    }
}

void DataConfig::OnRequestSuccess(const std::string& text) {
    const JsonData answer = JsonData::Parse(text);
    if (engine::ParseInteger<int32_t>(answer.At("code").ToString()) != 0)
        throw engine::JsonError("The analytics server refused the request");
    const JsonData& data = answer.At("data");
    if (!data.IsObject()) throw engine::JsonError("The response has no switches");
    for (const auto& [key, value] : data.Members()) {
        if (!switchs.Has(key)) switchs.Set(key, value.ToString());
    }
    uploadTimeSpace = GetNumber("001001", DefaultMinutes) * int64_t{60'000};
    uploadNumberOnce = GetNumber("001002", DefaultRecords);
    uploadWaitTimeSpace = GetNumber("001003", DefaultPause);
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

void DataConfig::SetDefaultData() {
    switch_main = switch_daily = true;
    uploadTimeSpace = DefaultMinutes * int64_t{60'000};
    uploadNumberOnce = DefaultRecords;
    uploadWaitTimeSpace = DefaultPause;
    for (const DataSource source : AllDataSources) {
        if (const std::string key = engine::ToText(source); !switchs.Has(key)) switchs.Set(key, "1");
    }
}

bool DataConfig::GetSwitch(DataSource source) const {
    const std::string* value = switchs.Find(engine::ToText(source));
    if (!value) return false;
    return source == DataSource::LOGID_1094105 ? switch_daily : switch_main && *value == "1";
}

std::string DataConfig::GetValue(const std::string& key) const {
    const std::string* value = switchs.Find(key);
    return value ? *value : "";
}

int32_t DataConfig::GetNumber(const std::string& key, int32_t fallback) const {
    const std::string* value = switchs.Find(key);
    if (!value) return fallback;
    const auto number = engine::ParseInteger<int32_t>(*value);
    if (!number) throw engine::JsonError(key + " is no number");
    return *number > 0 ? *number : fallback;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
