#include "client/config/application/ActionEmojData.h"

#include <chrono>

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"
#include "engine/device/Preferences.h"

namespace Telvo::Zuzi::QEL::Config::Define::Emoj {

using engine::Preferences;

namespace {

constexpr int32_t StandardAvatars[] = {100, 101};

}  // namespace

void ActionEmojData::SetAvatar(const std::string& avatars) {
    m_namedAvatars = ParseNumbers<int32_t>(avatars, ",");
    m_avatarText = avatars;
    // This also updates m_allAvatars.
    SetStandard_avatar(m_hasStandardAvatars);
}

void ActionEmojData::SetStandard_avatar(bool standard) {
    m_hasStandardAvatars = standard;
    m_allAvatars = m_namedAvatars;
    if (!standard) return;

    // The standard avatars come last, even if SetAvatar() has named them already.
    for (const int32_t avatar : StandardAvatars) {
        std::erase(m_allAvatars, avatar);
        m_allAvatars.push_back(avatar);
    }
}

void ActionEmojData::SetEndTime(int32_t endTime) {
    m_endTime = endTime;
    CheckIsNew();
}

bool ActionEmojData::IsOwned() const {
    const bool isForever = m_endTime < 0;
    const bool isNever = m_endTime == 0;
    if (isForever) return true;
    if (isNever) return false;
    return GetCurrentTime() / 1000 <= m_endTime;
}

/// Updates the result of IsNew().
void ActionEmojData::CheckIsNew() { m_isNew = IsOwned() && Preferences::Get().GetInt(PreferenceKey()) == 0; }

/// Removes the red dot of this emoji for good.
void ActionEmojData::SetOldRedTip() {
    Preferences::Get().SetInt(PreferenceKey(), 1);
    m_isNew = false;
}

int64_t ActionEmojData::GetCurrentTime() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

std::shared_ptr<ActionEmojData> ActionEmojData::Parse(const engine::JsonData& json) {
    const auto emoji = std::make_shared<ActionEmojData>();
    ReadField(json, "item_id", emoji->Item_id);
    ReadField(json, "Icon", emoji->icon);
    ReadField(json, "AnimationType", emoji->AnimationType);
    ReadField(json, "AnimationName", emoji->animationName);
    ReadField(json, "Desc", emoji->desc);
    ReadField(json, "PrefabPath", emoji->prefabPath);
    ReadField(json, "ReportEmoji", emoji->reportEmoji);
    ReadField(json, "AvatarRequestStr", emoji->avatarRequestStr);
    ReadField(json, "AnimationPlayTime", emoji->AnimationPlayTime);
    emoji->SetAvatar(json.GetValue("Avatar", ""));
    emoji->SetStandard_avatar(json.GetValue("standard_avatar", false));
    emoji->SetEndTime(json.GetValue("expire", 0));
    return emoji;
}

void ActionEmojDataList::ParseJson(const std::string& jsonStr) {
    datas.clear();
    ForEachRow<ActionEmojDataList>(engine::JsonData::Parse(jsonStr), [this](const engine::JsonData& json) {
        datas.push_back(ActionEmojData::Parse(json));
        // Not a loop index, but a member of the table: it counts the rows of all calls together.
        ++i;
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Emoj
