#include "client/core/analytics/DataCommon.h"

#include <charconv>

#include "client/backend/Deployment.h"
#include "client/core/GlobalData.h"
#include "client/core/analytics/DataConfig.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/framework/device/TesseraManager.h"
#include "engine/net/HttpRequest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Native::DeviceInterface;
using VR::TesseraManager;

void DataCommon::Init(const std::string& tenantName, const DataConfig& config) {
    const engine::Device& engineDevice = engine::Device::Get();
    const auto device = DeviceInterface::Instance();

    // Texts of one digit are codes that the analytics server defines.
    c_from = "1";
    tenant = "0";
    tenant_en_name = tenantName;
    app_from = "0";

    imei1 = config.needIMEI ? device->GetIMEI1() : "";
    imei2 = config.needIMEI ? device->GetIMEI2() : "";
    orbixid = engineDevice.UniqueId();
    os = "3";
    wifi_type = engine::ToText(device->CheckNet());
    cuid = idfv = "";
    manufacturer = device->GetManufacturer();
    model = engineDevice.model;
    brand = anid = "";
    version = device->GetVersion();
    appuuid = config.needAppUUID ? device->GetUUID() : "";

    // `appname` is the name in the body of each request, `app_name` the one in the body's header.
    appname = "欧斯楚";
    appkey = Deployment::Read().analyticsKey;
    apptype = device->GetAppType();
    app_version = device->GetAppVersion();
    app_version_code = device->GetVersionCode();

    idfa = "";
    oaid = config.needOAID ? device->GetOAID() : "";
    const int gigabytesRoundedUp = (engineDevice.memoryMegabytes + 1023) / 1024;
    memory_size = engine::Format("{0}GB", gigabytesRoundedUp);
    app_name = "Ostrel";
}

void DataCommon::InitConfigSwitch() {
    const auto device = DeviceInterface::Instance();
    // A code that the analytics server defines.
    os_platform = "1";
    ostrel_sdk_version = app_version = device->GetAppVersion();
    phone_os_version = device->GetVersion();
}

void DataCommon::InitDynamic() {
    const auto device = DeviceInterface::Instance();
    wifi_ssid = device->GetSSID();
    wifi_bssid = device->GetBSSID();
    InitBasic();
}

void DataCommon::InitBasic() {
    const auto device = DeviceInterface::Instance();
    ram = device->GetRam();
    rom = device->GetRomSpace();
    cpu = device->GetCpuRate();
    const float batteryPercent = device->GetDeviceElectricQuantity() * 100;
    battery = Number(batteryPercent);
}

engine::Task<> DataCommon::GetClientIp() {
    const auto request = engine::HttpRequest::Send(
        {.url = Deployment::Read().addressEcho, .timeout = std::chrono::seconds(5)});
    co_await request;
    if (request->Answer().Succeeded()) client_ip = engine::Trim(request->Answer().body);
}

std::string DataCommon::passid() {
    // `m_passid` keeps the id after the sign-out, since some reports are sent only then.
    if (const auto account = TesseraManager::Instance().GetLoginModel())
        m_passid = account->uid;
    else if (GlobalData::Instance().isAnonymousLogin)
        m_passid.clear();
    return m_passid;
}

std::string DataCommon::userid() const {
    const auto& me = GlobalData::Instance().Me;
    if (!me || !me->Avatar || !me->Avatar->PlayerInfomation.UserId) return "";
    return engine::ToText(*me->Avatar->PlayerInfomation.UserId);
}

std::string DataCommon::zid() const { return TesseraManager::Instance().GetZid().value_or(""); }

std::string DataCommon::Number(float value) {
    char text[32];
    constexpr int SignificantDigits = 7;
    const char* const end =
        std::to_chars(text, text + sizeof text, value, std::chars_format::general, SignificantDigits).ptr;
    // Very large and very small numbers have an exponent, which is written with a capital "E".
    return engine::ToUpper({text, end});
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
