#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::Config::Define::Emoj {

enum class AnimationTypeEnum : int32_t { Effect = 1, Action = 2 };

/// The topic of the emoji panel's red dot.
BOOST_DEFINE_ENUM_CLASS(ActionEmojiMessage, ActionEmojiRedPointMessage)

/// Names that the logic of emoji and animations shares.
struct ActionEmojDataDefine {
    static constexpr const char* ActionEmojUpdateMsg = "ActionEmojUpdateMsg";

    // Preferences.
    static constexpr const char *DefaultAvatarAnimation = "usr.default_avatar_animation",
                                *AvatarAnimation = "usr.avatar_animation",
                                *PlayingAnimationId = "usr.playing_animation.id",
                                *PlayingAnimationTime = "usr.playing_animation.time";
};

/// Something that avatars can show: an effect, or an animation of their own.
class ActionEmojData {
public:
    int32_t Item_id = 0;
    /// A name in the atlas of icons.
    std::string icon;
    AnimationTypeEnum AnimationType = AnimationTypeEnum::Effect;
    std::string animationName, desc, prefabPath;
    int32_t reportEmoji = 0;
    std::string avatarRequestStr;
    int32_t AnimationPlayTime = 0;

    /// Throws when the text isn't made of numbers with "," between them.
    void SetAvatar(const std::string& avatars);
    const std::string& Avatar() const { return m_avatar; }
    void SetStandard_avatar(bool standard);
    bool Standard_avatar() const { return m_standard; }
    /// The avatars that can show it; those of the standard figures come last.
    const std::vector<int32_t>& avatarList() const { return m_avatars; }

    /// 0 for one that the user doesn't have, below 0 for ever, else in seconds since 1970.
    void SetEndTime(int32_t endTime);
    bool IsOwned() const;
    /// Owned, and SetOldRedTip() was never called for it on this device.
    bool IsNew() const { return IsOwned() && m_new; }
    void CheckIsNew();
    void SetOldRedTip();

    /// In milliseconds since 1970.
    static int64_t GetCurrentTime();
    static std::shared_ptr<ActionEmojData> Parse(const engine::JsonData& json);

private:
    std::string PreferenceKey() const { return std::to_string(Item_id); }

    std::string m_avatar;
    bool m_standard = false, m_new = false;
    /// Those that the text names, and all.
    std::vector<int32_t> m_named, m_avatars;
    int32_t m_endTime = 0;
};

class ActionEmojDataList final : public Protocol::ZData {
public:
    std::vector<std::shared_ptr<ActionEmojData>> datas;
    /// How many rows this table has ever read.
    int32_t i = 0;

    void ParseJson(const std::string& jsonStr) override;
};

/// Has no rows yet: its text only has to be JSON.
class ActionEmojConfig final : public Protocol::ZData {
public:
    std::map<int32_t, std::shared_ptr<ActionEmojData>> ActionEmojDic;

    void ParseJson(const std::string& jsonStr) override { engine::JsonData::Parse(jsonStr); }
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Emoj
