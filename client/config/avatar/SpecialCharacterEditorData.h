#pragma once

#include "client/config/avatar/ControlTables.h"
#include "client/config/items/ItemConfig.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// A ready-made character. Its users run a count-down for one that is theirs for a time.
class SpecialCharaterEditorItem final : public Protocol::ZData {
public:
    using Equipment = std::shared_ptr<std::vector<std::shared_ptr<EquipItem>>>;

    SpecialCharaterEditorItem() = default;
    /// Shares the lists, and has no count-down.
    SpecialCharaterEditorItem(const SpecialCharaterEditorItem& item);
    ~SpecialCharaterEditorItem() override { timeCoroutine.Stop(); }

    int32_t avatarId = -1, avatarType = -1;
    std::string TextTitle, TextContent, avatarIconPathSmall, avatarIconPath, avatarHeadPath;
    /// None for a character without any.
    Equipment Equips;
    /// Shown when above 0.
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
    /// A new limit above 0 ends the count-down.
    void SetTimeLimitParam(int64_t value);

private:
    int64_t timeLimitParam = 0;
};

class SpecialCharacterEditorData final : public Protocol::ZData {
public:
    using Characters = engine::OrderedMap<int32_t, std::shared_ptr<SpecialCharaterEditorItem>>;

    /// By avatar id; the second are those to show, once RefreshShowAvatars() was called.
    Characters avatars, showAvatars;

    void ParseJson(const std::string& jsonStr) override;
    void RefreshShowAvatars();
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
