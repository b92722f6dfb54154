#pragma once

#include "client/config/avatar/ControlTables.h"
#include "client/config/items/ItemConfig.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// A ready-made character. `timeCoroutine`: the countdown for a character that the user has only for a
/// limited time. Downloaded modules start it.
class SpecialCharaterEditorItem final : public Protocol::ZData {
public:
    using Equipment = std::shared_ptr<std::vector<std::shared_ptr<EquipItem>>>;

    SpecialCharaterEditorItem() = default;
    /// Creates a copy without a countdown. The copy shares `Equips` and `spaceIDs`.
    SpecialCharaterEditorItem(const SpecialCharaterEditorItem& item);
    ~SpecialCharaterEditorItem() override { timeCoroutine.Stop(); }

    int32_t avatarId = -1, avatarType = -1;
    std::string TextTitle, TextContent, avatarIconPathSmall, avatarIconPath, avatarHeadPath;
    /// Null if the character has no equipment.
    Equipment Equips;
    /// If this is above 0, SpecialCharacterEditorData::RefreshShowAvatars() adds the character to
    /// `showAvatars`.
    int32_t avatarshow = 0;
    uint64_t statidID = 0, nid = 0;
    std::shared_ptr<std::vector<std::string>> spaceIDs = std::make_shared<std::vector<std::string>>();
    engine::Vector3 targetPosition;
    std::string targetSpaceID = "0";
    std::string itemConditionDesc;
    BackPack::TimeLimiType timeLimitType{};
    bool nNew = false;
    engine::TaskHandle timeCoroutine;

    int64_t TimeLimitParam() const { return timeLimitParam; }
    /// Sets the time limit. If `value` is above 0, also stops the countdown in `timeCoroutine`.
    void SetTimeLimitParam(int64_t value);

private:
    int64_t timeLimitParam = 0;
};

/// The table of ready-made characters.
class SpecialCharacterEditorData final : public Protocol::ZData {
public:
    using Characters = engine::OrderedMap<int32_t, std::shared_ptr<SpecialCharaterEditorItem>>;

    /// `avatars`: all characters, by avatar id. `showAvatars`: those whose `avatarshow` is above 0.
    /// RefreshShowAvatars() fills this map.
    Characters avatars, showAvatars;

    void ParseJson(const std::string& jsonStr) override;
    void RefreshShowAvatars();
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
