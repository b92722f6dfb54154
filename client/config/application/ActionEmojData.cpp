#include "client/config/application/ActionEmojData.h"

#include <chrono>

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"
#include "engine/device/Preferences.h"

namespace Telvo::Zuzi::QEL::Config::Define::Emoj {

using engine::Preferences;

namespace {

/// The standard avatars for men and for women.
constexpr int32_t StandardAvatarIds[] = {100, 101};

}  // namespace

void ActionEmojData::SetAvatar(const std::string& avatars) {
    m_namedAvatars = ParseNumbers<int32_t>(avatars, ",");
    m_avatarText = avatars;
    // This updates `m_allAvatars`: the avatars named here, and the standard avatars if they can play it, too.
    SetStandard_avatar(m_hasStandardAvatars);
}

void ActionEmojData::SetStandard_avatar(bool standard) {
    m_hasStandardAvatars = standard;
    m_allAvatars = m_namedAvatars;
    if (!standard) return;

    // SetAvatar() may have named a standard avatar already. List it only once, at the end.
    for (const int32_t avatar : StandardAvatarIds) {
        std::erase(m_allAvatars, avatar);
        m_allAvatars.push_back(avatar);
    }
}

void ActionEmojData::SetEndTime(int32_t endTime) {
    m_endTime = endTime;
    CheckIsNew();
}

bool ActionEmojData::IsOwned() const {
    const bool isOwnedForever = m_endTime < 0;
    const bool isNotOwned = m_endTime == 0;
    if (isOwnedForever) return true;
    if (isNotOwned) return false;
    const int64_t nowInSeconds = GetCurrentTime() / 1000;
    return nowInSeconds <= m_endTime;
}

void ActionEmojData::CheckIsNew() { m_isNew = IsOwned() && Preferences::Get().GetInt(DotRemovedKey()) == 0; }

void ActionEmojData::SetOldRedTip() {
    Preferences::Get().SetInt(DotRemovedKey(), 1);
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
    // Without this key, the user doesn't own the emoji.
    emoji->SetEndTime(json.GetValue("expire", 0));
    return emoji;
}

/// Reads the emoji that avatars can play.
void ActionEmojDataList::ParseJson(const std::string& jsonStr) {
    datas.clear();
    ForEachRow<ActionEmojDataList>(engine::JsonData::Parse(jsonStr), [this](const engine::JsonData& json) {
        datas.push_back(ActionEmojData::Parse(json));
        // The table's public member `i` counts the rows of all calls together. The client doesn't use it.
        ++i;
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Emoj
