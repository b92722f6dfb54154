#include "client/core/SpaceConfig.h"

#include "client/framework/JsonExtension.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::JsonData;

namespace {

/// Returns the object at `key`. Returns null if there is none or if the value isn't an object, which may
/// happen because people write these configurations by hand.
const JsonData* FindSection(const JsonData& data, std::string_view key) {
    const JsonData* section = data.IsObject() ? data.GetValue(key) : nullptr;
    return section && section->IsObject() ? section : nullptr;
}

// The next two read a value of a section. `value` stays unchanged if the section is null or has no such
// value.

void ReadIfSet(const JsonData* section, std::string_view key, bool& value) {
    value = JsonExtension::GetValue(section, key, value);
}
void ReadIfSet(const JsonData* section, std::string_view key, std::string& value) {
    value = JsonExtension::GetValue(section, key, value);
}

}  // namespace

void SpaceConfig::Init(const JsonData& data) {
    ReadMainUIArea(data);
    ReadPipeline(data);
    ReadSpaceMap(data);
    ReadTrans(data);
    ReadLoading(data);
    ReadAvatar(data);

    ReadCommonShow(data, download, "download");
    ReadCommonShow(data, activity, "activity");
    ReadCommonShow(data, nft, "nft");
    ReadCommonShow(data, radioShow, "radioShow");
    ReadCommonShow(data, friend_, "friend");
    ReadCommonShow(data, photo, "photo");
    ReadCommonShow(data, user, "user");
    ReadCommonShow(data, settings, "settings");
    ReadCommonShow(data, channel, "channel");
    ReadCommonShow(data, equip, "equip");
    ReadCommonShow(data, emoji, "emoji");
    ReadCommonShow(data, takePhoto, "takePhoto");
    ReadCommonShow(data, package, "package");
    ReadCommonShow(data, back, "back");
    ReadCommonShow(data, avatarMuteBtn, "avatarMuteBtn");

    ReadCommonEnable(data, audioAssitant, "audioAssitant");
    ReadCommonEnable(data, clickAvatar, "clickAvatar");
}

void SpaceConfig::ReadMainUIArea(const JsonData& data) {
    const JsonData* area = FindSection(data, "mainUIArea");
    if (!area) return;
    ReadCommonShow(*area, mainUIArea.lowRight, "lowRight");
    ReadCommonShow(*area, mainUIArea.lowLeft, "lowLeft");
    ReadCommonShow(*area, mainUIArea.topRight, "topRight");
    ReadCommonShow(*area, mainUIArea.topLeft, "topLeft");
    ReadCommonShow(*area, mainUIArea.miniMap, "miniMap");
    ReadCommonShow(*area, mainUIArea.left, "left");
}

void SpaceConfig::ReadPipeline(const JsonData& data) {
    ReadIfSet(FindSection(data, "pipeline"), "name", pipeline.name);
}

void SpaceConfig::ReadSpaceMap(const JsonData& data) {
    const JsonData* section = FindSection(data, "spaceMap");
    ReadIfSet(section, "enable", spaceMap.enable);
    ReadIfSet(section, "map2D", spaceMap.map2D);
    ReadIfSet(section, "map3D", spaceMap.map3D);
    ReadIfSet(section, "ad", spaceMap.ad);
}

void SpaceConfig::ReadTrans(const JsonData& data) {
    ReadIfSet(FindSection(data, "trans"), "cloudControl", trans.cloudControl);
}

void SpaceConfig::ReadLoading(const JsonData& data) {
    const JsonData* section = FindSection(data, "loading");
    ReadIfSet(section, "manualClose", loading.manualClose);

    // The configuration contains the name of the type. Without it, `typeName` stays that of the current type.
    std::string typeName = engine::EnumName(loading.loadingType);
    ReadIfSet(section, "loadingType", typeName);
    const auto type = engine::EnumByName<LoadingType>(typeName);
    if (type) {
        loading.loadingType = *type;
    } else {
        engine::LogWarning("The configuration of a space has the unknown loading type {0}", typeName);
    }
}

void SpaceConfig::ReadAvatar(const JsonData& data) {
    const JsonData* section = FindSection(data, "avatar");
    ReadIfSet(section, "animation", avatar.animation);
    ReadIfSet(section, "animationController", avatar.animationController);
}

void SpaceConfig::ReadCommonShow(const JsonData& data, CommonShow& record, std::string_view key) {
    ReadIfSet(FindSection(data, key), "show", record.show);
}

void SpaceConfig::ReadCommonEnable(const JsonData& data, CommonEnable& record, std::string_view key) {
    ReadIfSet(FindSection(data, key), "enable", record.enable);
}

void SpaceConfig::ReadCommonEnableShow(const JsonData& data, CommonEnableShow& record, std::string_view key) {
    ReadIfSet(FindSection(data, key), "enable", record.enable);
    ReadIfSet(FindSection(data, key), "show", record.show);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
