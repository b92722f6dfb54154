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

/// Message bus topic for the red dot that marks new emoji on the emoji panel.
BOOST_DEFINE_ENUM_CLASS(ActionEmojiMessage, ActionEmojiRedPointMessage)

/// The message bus topic and the replicated variables for emoji that avatars play.
struct ActionEmojDataDefine {
    static constexpr const char* ActionEmojUpdateMsg = "ActionEmojUpdateMsg";

    // Names of a player's replicated variables.
    static constexpr const char *DefaultAvatarAnimation = "usr.default_avatar_animation",
                                *AvatarAnimation = "usr.avatar_animation",
                                *PlayingAnimationId = "usr.playing_animation.id",
                                *PlayingAnimationTime = "usr.playing_animation.time";
};

/// An emoji that avatars can play: an effect, or an animation of the avatar itself.
class ActionEmojData {
public:
    int32_t Item_id = 0;
    /// Name of a sprite in the icon atlas.
    std::string icon;
    AnimationTypeEnum AnimationType = AnimationTypeEnum::Effect;
    std::string animationName, desc, prefabPath;
    int32_t reportEmoji = 0;
    std::string avatarRequestStr;
    int32_t AnimationPlayTime = 0;

    /// Sets the ids of the avatars that can play the emoji, as a text like "1,2". Throws a JsonError for any
    /// other text.
    void SetAvatar(const std::string& avatars);
    const std::string& Avatar() const { return m_avatarText; }
    /// Sets whether standard avatars can play the emoji, in addition to the avatars from SetAvatar().
    void SetStandard_avatar(bool standard);
    bool Standard_avatar() const { return m_hasStandardAvatars; }
    /// Returns the ids of the avatars that can play the emoji. If Standard_avatar() is true, the list ends
    /// with the standard avatars, 100 and 101.
    const std::vector<int32_t>& avatarList() const { return m_allAvatars; }

    /// Sets the time until which the user owns the emoji, in seconds since 1970. 0 means that the user
    /// doesn't own the emoji, a negative value that the user owns it forever.
    void SetEndTime(int32_t endTime);
    bool IsOwned() const;
    /// Returns whether the emoji gets a red dot: the user owns it, and SetOldRedTip() has never been called
    /// for it on this device.
    bool IsNew() const { return IsOwned() && m_isNew; }
    /// Updates the result of IsNew().
    void CheckIsNew();
    /// Removes the red dot of this emoji for good.
    void SetOldRedTip();

    /// Returns the current time in milliseconds since 1970.
    static int64_t GetCurrentTime();
    static std::shared_ptr<ActionEmojData> Parse(const engine::JsonData& json);

private:
    /// Returns the name of the preference that is 1 once SetOldRedTip() has been called for this emoji.
    std::string DotRemovedKey() const { return std::to_string(Item_id); }

    /// The text from SetAvatar().
    std::string m_avatarText;
    bool m_hasStandardAvatars = false;
    /// Result of the last CheckIsNew(). False after SetOldRedTip().
    bool m_isNew = false;
    /// `m_namedAvatars`: the ids from SetAvatar(). `m_allAvatars`: these ids and, if `m_hasStandardAvatars`
    /// is true, also those of the standard avatars.
    std::vector<int32_t> m_namedAvatars, m_allAvatars;
    int32_t m_endTime = 0;
};

class ActionEmojDataList final : public Protocol::ZData {
public:
    std::vector<std::shared_ptr<ActionEmojData>> datas;
    /// Number of rows that this table has read, in all calls of ParseJson() together.
    int32_t i = 0;

    void ParseJson(const std::string& jsonStr) override;
};

/// A table without content so far: ParseJson() only checks that the text is valid JSON.
class ActionEmojConfig final : public Protocol::ZData {
public:
    std::map<int32_t, std::shared_ptr<ActionEmojData>> ActionEmojDic;

    void ParseJson(const std::string& jsonStr) override { engine::JsonData::Parse(jsonStr); }
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Emoj
