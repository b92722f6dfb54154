#include "client/config/avatar/SpecialCharacterEditorData.h"

#include "client/config/Rows.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::JsonData;
using engine::Vector3;

namespace {

/// The next two functions leave `value` unchanged if the key is absent. Unlike ReadField(), they throw if the
/// JSON value is of another kind.
void ReadStrictText(const JsonData& json, const char* key, std::string& value) {
    if (json.Has(key)) value = json.At(key).AsText();
}
void ReadStrictNumber(const JsonData& json, const char* key, int32_t& value) {
    if (json.Has(key)) value = json.At(key).AsInt();
}

/// Reads a vector. Axes that it lacks become `defaultAxis`. If the key is absent, `value` stays unchanged.
void ReadVector(const JsonData& json, const char* key, Vector3& value, float defaultAxis) {
    if (const JsonData* axes = json.GetValue(key)) {
        value = {axes->GetValue("x", defaultAxis), axes->GetValue("y", defaultAxis),
                 axes->GetValue("z", defaultAxis)};
    }
}

/// Returns the items that a character wears, or null if there are none.
SpecialCharaterEditorItem::Equipment ReadEquipment(const JsonData& character) {
    const JsonData* rows = character.GetValue("Equips");
    if (!rows || rows->Count() == 0) return nullptr;
    const auto equips = std::make_shared<std::vector<std::shared_ptr<EquipItem>>>();
    // Number of items of each type so far.
    std::map<int32_t, int32_t> countByType;
    for (const JsonData& json : rows->Elements()) {
        const auto item = std::make_shared<EquipItem>();
        ReadField(json, "equip_id", item->equip_id);
        ReadField(json, "equip_type", item->equip_type);
        ReadField(json, "equip_icon", item->equip_icon);
        ReadField(json, "equip_path", item->equip_path);
        // The table has `equip_shoes_path` under this key.
        ReadField(json, "equip_shoes_icon", item->equip_shoes_path);
        ReadField(json, "equip_type_name", item->equip_type_name);
        ReadField(json, "equip_name", item->equip_name);
        item->part_index = ++countByType[item->equip_type];
        ReadVector(json, "equip_localpos", item->pos, /*defaultAxis=*/0);
        ReadVector(json, "equip_localrot", item->rot, /*defaultAxis=*/0);
        ReadVector(json, "equip_localscale", item->scale, /*defaultAxis=*/1);
        equips->push_back(item);
    }
    return equips;
}

}  // namespace

/// `timeCoroutine`, the countdown, belongs to one object only, so it isn't copied.
SpecialCharaterEditorItem::SpecialCharaterEditorItem(const SpecialCharaterEditorItem& item)
    : ZData(item),
      avatarId(item.avatarId),
      avatarType(item.avatarType),
      TextTitle(item.TextTitle),
      TextContent(item.TextContent),
      avatarIconPathSmall(item.avatarIconPathSmall),
      avatarIconPath(item.avatarIconPath),
      avatarHeadPath(item.avatarHeadPath),
      Equips(item.Equips),
      avatarshow(item.avatarshow),
      statidID(item.statidID),
      nid(item.nid),
      spaceIDs(item.spaceIDs),
      targetPosition(item.targetPosition),
      targetSpaceID(item.targetSpaceID),
      itemConditionDesc(item.itemConditionDesc),
      timeLimitType(item.timeLimitType),
      nNew(item.nNew),
      timeLimitParam(item.timeLimitParam) {}

void SpecialCharaterEditorItem::SetTimeLimitParam(int64_t value) {
    timeLimitParam = value;
    // A new limit stops the countdown to the previous one. 0 isn't a limit, and leaves the countdown running.
    if (value > 0) timeCoroutine.Stop();
}

/// Reads the ready-made characters. Throws at the first invalid one, and keeps those before it.
void SpecialCharacterEditorData::ParseJson(const std::string& jsonStr) {
    uint64_t lastNumber = 0;
    ForEachRow<SpecialCharacterEditorData>(JsonData::Parse(jsonStr), [&](const JsonData& json) {
        const auto item = std::make_shared<SpecialCharaterEditorItem>();
        ReadStrictNumber(json, "avatarId", item->avatarId);
        ReadStrictNumber(json, "avatarShow", item->avatarshow);
        ReadStrictNumber(json, "avatarType", item->avatarType);
        ReadStrictText(json, "TextTitle", item->TextTitle);
        ReadStrictText(json, "TextContent", item->TextContent);
        ReadStrictText(json, "avatarIconPath", item->avatarIconPath);
        ReadStrictText(json, "avatarIconPathSmall", item->avatarIconPathSmall);
        ReadStrictText(json, "avatarHeadPath", item->avatarHeadPath);
        item->Equips = ReadEquipment(json);
        if (avatars.Has(item->avatarId))
            throw engine::JsonError("two characters with the id " + engine::ToText(item->avatarId));

        // The characters are numbered from 1, in the order of the table.
        ++lastNumber;
        item->nid = lastNumber;
        avatars.Set(item->avatarId, item);
    });
}

void SpecialCharacterEditorData::RefreshShowAvatars() {
    showAvatars = {};
    for (const auto& [id, item] : avatars) {
        if (item->avatarshow > 0) showAvatars.Set(id, item);
    }
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
