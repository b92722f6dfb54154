#include "client/config/application/VersionData.h"

#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::Config::Define {

void VersionData::ParseJson(const std::string& jsonStr) {
    // ReadUpdate() sets these only if there is an update.
    HasUpdate = ForcedUpdating = false;
    UpdateInfo.clear();
    try {
        ReadUpdate(jsonStr);
    } catch (const std::exception& error) {
        constexpr int32_t UnreadableResponse = -1;
        ErrorCode = UnreadableResponse;
        Message = error.what();
    }
}

/// Stores what the response says about a newer version, if there is one.
void VersionData::ReadUpdate(const std::string& response) {
    const engine::JsonData json = engine::JsonData::Parse(response);
    ErrorCode = json.GetValue("code", 0);
    Message = json.GetValue("message", "");
    const engine::JsonData* data = ErrorCode == 0 ? json.GetValue("data") : nullptr;
    if (!data) return;

    const int32_t status = data->GetValue("upgrade_status", NO_UPDATE);
    NewVersionNumber = data->GetValue("new_version", "0");
    AppUrl = data->GetValue("app_url", "");
    JumpUrl = data->GetValue("jump_url", "");
    AppMD5 = data->GetValue("app_md5", "");
    // The same version as NewVersionNumber. If the response has none, this is empty instead of "0".
    LastVersion = data->GetValue("new_version", "");
    UpdateTitle = data->GetValue("title", "");
    if (status == NO_UPDATE) return;

    if (const engine::JsonData* lines = data->GetValue("upgrade_infos")) {
        for (const engine::JsonData& line : lines->Elements()) UpdateInfo += line.GetValue("info", "") + "\n";
    }
    HasUpdate = status == TIPS_UPDATE || status == FORCE_UPDATE;
    ForcedUpdating = status == FORCE_UPDATE;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define
