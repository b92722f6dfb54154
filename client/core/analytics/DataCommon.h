#pragma once

#include <optional>
#include <string>

#include "engine/base/JsonData.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaCore {

class DataConfig;

/// What usage reports say of the device, the application and the account. Facts that nobody has asked for yet
/// are none. Main thread only.
struct DataCommon {
    using Text = std::optional<std::string>;

    // The application.
    Text app_name, appname, appkey, apptype, app_version, app_version_code, ostrel_sdk_version, app_from,
        c_from;
    Text tenant, tenant_en_name;
    // The device. What the collector doesn't want to know is empty.
    Text imei1, imei2, orbixid, cuid, anid, idfa, idfv, oaid, appuuid;
    Text os, os_platform, phone_os_version, version;
    Text manufacturer, model, brand, memory_size;
    // As it is at the moment.
    Text cpu, ram, rom, battery;
    Text client_ip, wifi_bssid, wifi_ssid, wifi_type;

    // These may fail half-way; what was found until then stays.
    void Init(const std::string& tenantName, const DataConfig& wanted);
    void InitConfigSwitch();
    void InitDynamic();
    void InitBasic();
    /// Asks a service on the net. Only session modules do.
    engine::Task<> GetClientIp();

    /// Of whoever signed in last; visitors have none.
    std::string passid();
    /// Of the own player; empty before there is one.
    std::string userid() const;
    /// What the account service calls this device; empty when it doesn't say.
    std::string zid() const;

    static engine::JsonData Json(const Text& text) { return text ? engine::JsonData(*text) : nullptr; }
    /// With up to seven digits that count.
    static std::string Number(float value);

private:
    std::string m_passid;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
