#include "client/core/SpaceConfig.h"

#include <utility>

#include "client/framework/JsonExtension.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::JsonData;

namespace {

/// Returns the object at `key`. Returns null if there is none or if the value isn't an object, which may
/// happen because people write these configurations by hand.
const JsonData* Section(const JsonData& data, std::string_view key) {
    const JsonData* section = data.IsObject() ? data.GetValue(key) : nullptr;
    return section && section->IsObject() ? section : nullptr;
}

void Read(const JsonData* section, std::string_view key, bool& value) {
    value = JsonExtension::GetValue(section, key, value);
}
void Read(const JsonData* section, std::string_view key, std::string& value) {
    value = JsonExtension::GetValue(section, key, value);
}

using Config = SpaceConfig;
constexpr std::pair<const char*, CommonShow Config::*> Shows[] = {
    {"download", &Config::download},
    {"activity", &Config::activity},
    {"nft", &Config::nft},
    {"radioShow", &Config::radioShow},
    {"friend", &Config::friend_},
    {"photo", &Config::photo},
    {"user", &Config::user},
    {"settings", &Config::settings},
    {"channel", &Config::channel},
    {"equip", &Config::equip},
    {"emoji", &Config::emoji},
    {"takePhoto", &Config::takePhoto},
    {"package", &Config::package},
    {"back", &Config::back},
    {"avatarMuteBtn", &Config::avatarMuteBtn},
};

}  // namespace

void SpaceConfig::Init(const JsonData& data) {
    ReadMainUIArea(data);
    ReadPipeline(data);
    ReadSpaceMap(data);
    ReadTrans(data);
    ReadLoading(data);
    ReadAvatar(data);
    for (const auto& [key, member] : Shows) ReadCommonShow(data, this->*member, key);
    ReadCommonEnable(data, audioAssitant, "audioAssitant");
    ReadCommonEnable(data, clickAvatar, "clickAvatar");
}

void SpaceConfig::ReadMainUIArea(const JsonData& data) {
    const JsonData* area = Section(data, "mainUIArea");
    if (!area) return;
    ReadCommonShow(*area, mainUIArea.lowRight, "lowRight");
    ReadCommonShow(*area, mainUIArea.lowLeft, "lowLeft");
    ReadCommonShow(*area, mainUIArea.topRight, "topRight");
    ReadCommonShow(*area, mainUIArea.topLeft, "topLeft");
    ReadCommonShow(*area, mainUIArea.miniMap, "miniMap");
    ReadCommonShow(*area, mainUIArea.left, "left");
}

void SpaceConfig::ReadPipeline(const JsonData& data) {
    Read(Section(data, "pipeline"), "name", pipeline.name);
}

void SpaceConfig::ReadSpaceMap(const JsonData& data) {
    const JsonData* section = Section(data, "spaceMap");
    Read(section, "enable", spaceMap.enable);
    Read(section, "map2D", spaceMap.map2D);
    Read(section, "map3D", spaceMap.map3D);
    Read(section, "ad", spaceMap.ad);
}

void SpaceConfig::ReadTrans(const JsonData& data) {
    Read(Section(data, "trans"), "cloudControl", trans.cloudControl);
}

void SpaceConfig::ReadLoading(const JsonData& data) {
    const JsonData* section = Section(data, "loading");
    Read(section, "manualClose", loading.manualClose);
    std::string type = engine::EnumName(loading.loadingType);
    Read(section, "loadingType", type);
    if (const auto known = engine::EnumByName<LoadingType>(type)) {
        loading.loadingType = *known;
    } else {
        engine::LogWarning("The configuration of a space has the unknown loading type {0}", type);
    }
}

void SpaceConfig::ReadAvatar(const JsonData& data) {
    const JsonData* section = Section(data, "avatar");
    Read(section, "animation", avatar.animation);
    Read(section, "animationController", avatar.animationController);
}

void SpaceConfig::ReadCommonShow(const JsonData& data, CommonShow& record, std::string_view key) {
    Read(Section(data, key), "show", record.show);
}

void SpaceConfig::ReadCommonEnable(const JsonData& data, CommonEnable& record, std::string_view key) {
    Read(Section(data, key), "enable", record.enable);
}

void SpaceConfig::ReadCommonEnableShow(const JsonData& data, CommonEnableShow& record, std::string_view key) {
    Read(Section(data, key), "enable", record.enable);
    Read(Section(data, key), "show", record.show);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
