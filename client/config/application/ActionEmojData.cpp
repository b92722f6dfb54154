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
    m_named = ParseNumbers<int32_t>(avatars, ",");
    m_avatar = avatars;
    SetStandard_avatar(m_standard);
}

void ActionEmojData::SetStandard_avatar(bool standard) {
    m_standard = standard;
    m_avatars = m_named;
    if (!standard) return;
    for (const int32_t avatar : StandardAvatars) {
        std::erase(m_avatars, avatar);
        m_avatars.push_back(avatar);
    }
}

void ActionEmojData::SetEndTime(int32_t endTime) {
    m_endTime = endTime;
    CheckIsNew();
}

bool ActionEmojData::IsOwned() const {
    return m_endTime < 0 || (m_endTime > 0 && GetCurrentTime() / 1000 <= m_endTime);
}

void ActionEmojData::CheckIsNew() { m_new = IsOwned() && Preferences::Get().GetInt(PreferenceKey()) == 0; }

void ActionEmojData::SetOldRedTip() {
    Preferences::Get().SetInt(PreferenceKey(), 1);
    m_new = false;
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
        ++i;
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Emoj
