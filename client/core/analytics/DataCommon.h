#pragma once

#include <optional>
#include <string>

#include "engine/base/JsonData.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaCore {

class DataConfig;

/// Facts about the device, the application and the account for usage reports. A fact is absent until one of
/// the functions below has read it. Main thread only.
struct DataCommon {
    using Text = std::optional<std::string>;

    // Facts about the application.
    Text app_name, appname, appkey, apptype, app_version, app_version_code, ostrel_sdk_version, app_from,
        c_from;
    Text tenant, tenant_en_name;
    // Facts about the device. A text is empty if the analytics server doesn't want the fact, or if this kind
    // of device doesn't have it.
    Text imei1, imei2, orbixid, cuid, anid, idfa, idfv, oaid, appuuid;
    Text os, os_platform, phone_os_version, version;
    Text manufacturer, model, brand, memory_size;
    // Facts that change while the client runs.
    Text cpu, ram, rom, battery;
    Text client_ip, wifi_bssid, wifi_ssid, wifi_type;

    // The next four functions read facts and store them in the fields of this struct. They may throw; facts
    // that were read before the error are kept.
    void Init(const std::string& tenantName, const DataConfig& config);
    /// Reads the facts that DataConfig::Request() sends. Init() reads most others after the response, which
    /// tells what the analytics server wants to know.
    void InitConfigSwitch();
    /// Reads the facts that change while the client runs.
    void InitDynamic();
    /// Reads the state of the device's memory, storage, processor and battery.
    void InitBasic();
    /// Asks a web service for the device's public IP address and stores it in `client_ip`. Only downloaded
    /// modules call this, not the client itself.
    engine::Task<> GetClientIp();

    /// Returns the account id of the user who signed in last, even after the sign-out. Empty for visitors.
    std::string passid();
    /// Returns the local player's user id. Empty if there is no player yet.
    std::string userid() const;
    /// Returns the id that the account service has given to this device. Empty if it has none.
    std::string zid() const;

    static engine::JsonData Json(const Text& text) { return text ? engine::JsonData(*text) : nullptr; }
    /// Formats a number with up to seven significant digits.
    static std::string Number(float value);

private:
    std::string m_passid;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
