#include "client/core/analytics/DataRecord.h"

#include "client/core/analytics/DataCacheWriter.h"
#include "client/core/analytics/DataCommon.h"
#include "client/core/analytics/JSONHelper.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/framework/device/TesseraManager.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::JsonData;

// ---- Lines for the files

void DataRecord::Record(const std::string& key, const JsonData& value, DataSource source) const {
    WriteData(Parse(key, value), source);
}

void DataRecord::Record(const JsonData& value, DataSource source) const { WriteData(Parse(value), source); }

void DataRecord::WriteData(std::string json, DataSource source) const {
    if (!json.empty()) writer.Write({source, std::move(json)});
}

/// Despite the name, doesn't parse: writes a JSON object with the single member `key`.
std::string DataRecord::Parse(const std::string& key, const JsonData& value) {
    // Numbers are stored as texts, with quotes; those with a fraction have up to seven digits.
    std::string json;
    if (value.IsObject() || value.IsArray())
        json = Parse(value);
    else if (value.GetKind() == JsonData::Kind::Double)
        json = JSONHelper::Quote(DataCommon::Number(static_cast<float>(value.AsDouble())));
    else if (value.IsString() || value.IsNumber())
        json = JSONHelper::Quote(value.ToString());

    const bool canBeRecorded = !json.empty();
    if (!canBeRecorded) return "";
    return "{" + JSONHelper::Quote(key) + ":" + json + "}";
}

/// Despite the name, doesn't parse: writes an object or array as JSON.
std::string DataRecord::Parse(const JsonData& value) {
    const bool canBeRecorded = value.IsObject() || value.IsArray();
    return canBeRecorded ? JSONHelper::JsonEncode(value) : "";
}

// ---- Request bodies for the analytics server

std::string DataRecord::GetUploadImmediatelyData(const JsonData& table, DataSource source) const {
    JsonData records = JsonData::Array();
    records.Add(table);
    return Body(source, std::move(records));
}

std::string DataRecord::GetRecordDailyData() const {
    return GetUploadImmediatelyData(RecordDaily(), DataSource::LOGID_1094105);
}

std::string DataRecord::GetRecordData(DataSource source, std::span<const std::string> lines) const {
    JsonData records = JsonData::Array();
    for (const std::string& line : lines) {
        std::optional<JsonData> record = JSONHelper::JsonDecode(line);
        // Send null for a damaged line.
        if (!record || !record->IsObject()) record = JsonData();
        records.Add(std::move(*record));
    }
    return Body(source, std::move(records));
}

/// Returns the body of a request that sends `records` to the analytics server. `source` is their subject.
std::string DataRecord::Body(DataSource source, JsonData records) const {
    JsonData body;
    body["c_from"] = DataCommon::Json(common.c_from);
    body["app_name"] = DataCommon::Json(common.appname);
    // The id that the account service has given to this device.
    body["zid"] = common.zid();
    body["app_key"] = DataCommon::Json(common.appkey);
    body["log_id"] = engine::ToText(source);
    body["header"] = RecordHeader();
    body["module_section"] = std::move(records);
    return JSONHelper::JsonEncode(body);
}

/// Returns the part of a request that says which device, application and account it's from. The analytics
/// server defines the numeric keys.
JsonData DataRecord::RecordHeader() const {
    const std::string zid = common.zid();
    JsonData header;
    const auto add = [&](const char* code, const DataCommon::Text& fact) {
        header[code] = DataCommon::Json(fact);
    };
    add("01001", common.imei1);
    add("01005", common.idfv);
    add("01007", common.os);
    add("01008", zid);
    add("01009", common.imei2);
    add("01010", common.orbixid);
    add("04001", common.passid());
    add("04002", common.userid());
    add("05001", common.client_ip);
    add("05002", common.wifi_bssid);
    add("05003", common.wifi_ssid);
    add("05004", common.wifi_type);
    add("06001", engine::Device::Get().applicationVersion);
    add("06004", common.app_from);
    add("10001", common.tenant);
    add("10002", common.tenant_en_name);
    add("02010", common.memory_size);
    add("06002", common.app_name);
    add("06003", GetThreeDigitsAppVersion());
    add("99997", "0");
    add("99998", "0");

    // Without an id from the account service, identify the device by a key and value from the service's SDK.
    if (zid.empty()) {
        auto& account = VR::TesseraManager::Instance();
        JsonData device;
        device["01008"] = engine::Format("{0}_{1}", account.GetGelKey(), account.GetGelValue().value_or(""));
        add("99999", device.Write());
    }
    return header;
}

/// Returns the record of the daily report: all facts about the device. The analytics server defines the
/// numeric keys.
JsonData DataRecord::RecordDaily() const {
    JsonData daily;
    const auto add = [&](const char* code, const DataCommon::Text& fact) {
        daily[code] = DataCommon::Json(fact);
    };
    add("01001", common.imei1);
    add("01002", common.oaid);
    add("01004", common.idfa);
    add("01005", common.idfv);
    add("01006", common.appuuid);
    add("01007", common.os);
    add("01008", common.zid());
    add("01009", common.imei2);
    add("01010", common.orbixid);
    add("02001", common.manufacturer);
    add("02002", common.model);
    add("02003", common.version);
    add("03001", common.cpu);
    add("03002", common.ram);
    add("03003", common.rom);
    add("03004", common.battery);
    add("04001", common.passid());
    add("04002", common.userid());
    add("05001", common.client_ip);
    add("05002", common.wifi_bssid);
    add("05003", common.wifi_ssid);
    add("05004", common.wifi_type);
    add("06001", engine::Device::Get().applicationVersion);
    return daily;
}

std::string DataRecord::GetThreeDigitsAppVersion() {
    const std::string version = APPFramework::Native::DeviceInterface::Instance()->GetAppVersion();
    std::vector<std::string> parts = engine::Split(version, ".");
    if (parts.size() < 4) return version;
    parts.resize(3);
    return engine::Join(parts, ".");
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
