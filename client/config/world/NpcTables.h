#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define::Npc {

/// A station of a character's routine.
struct AITree {
    int32_t ID = 0, PositionX = 0, PositionY = 0, PositionZ = 0, Speed = 0;
    std::string Name, Parm, AnimName;
};
BOOST_DESCRIBE_STRUCT(AITree, (), (ID, PositionX, PositionY, PositionZ, Speed, Name, Parm, AnimName))

/// Somebody whom nobody plays.
struct NonPlayerData {
    int32_t NpcId = 0;
    std::string NpcName;
    /// What they may say, in BubbleDialogData. At least one.
    std::vector<int32_t> BubbleDialogID;
    int32_t WalkSpeed = 0, RunSpeed = 0;
    /// Of the name above the head.
    float BillBoardOffset = 0;
    int32_t NpcType = 0;
    std::string TypeParameter;
    std::vector<std::string> NpcScript;
    std::vector<Npc::AITree> AITree;
};
BOOST_DESCRIBE_STRUCT(NonPlayerData, (),
                      (NpcId, NpcName, WalkSpeed, RunSpeed, BillBoardOffset, NpcType, TypeParameter))

/// The characters. A list of objects with the keys of NonPlayerData and, once more, the id as "NpcID";
/// dialogs and scripts are joined by "|".
class NPCData final : public Protocol::ZData {
public:
    /// By "NpcID".
    std::map<int32_t, std::shared_ptr<NonPlayerData>> NonPlayerDatas;

    void ParseJson(const std::string& jsonStr) override;
};

struct NpcBubble {
    int32_t BubbleDialogID = 0, Type = 0, Offset = 0;
    std::string Text, Face, Audio;
};
BOOST_DESCRIBE_STRUCT(NpcBubble, (), (BubbleDialogID, Type, Offset, Text, Face, Audio))

/// What characters say in speech bubbles.
class BubbleDialogData final : public Protocol::ZData {
public:
    std::map<int32_t, std::shared_ptr<NpcBubble>> NpcBubbles;

    void ParseJson(const std::string& jsonStr) override;
};

struct AssistStewardBaseItem {
    std::string Id;
    /// "item id=count", joined by ",".
    std::string rewards;

    /// Counts by item id. Throws for an item that stands there twice and for what is no number.
    std::map<int64_t, int32_t> GetRewardData() const;
};
struct AssistStewardEventItem : AssistStewardBaseItem {
    std::string Title;
};
struct AssistStewardActionItem : AssistStewardBaseItem {
    std::string Desc, Summary, PlayAction;
};
struct AssistStewardLocationItem : AssistStewardBaseItem {
    std::string Name;
};

/// What the steward knows to do and to show. An object of the lists "event", "action" and "location".
class NPCExplore final : public Protocol::ZData {
public:
    template <typename Item>
    using List = std::vector<std::shared_ptr<Item>>;

    List<AssistStewardEventItem> EventItems;
    List<AssistStewardActionItem> ActionItems;
    List<AssistStewardLocationItem> LocationItems;

    void ParseJson(const std::string& jsonStr) override;

    // None for an unknown id.

    std::shared_ptr<AssistStewardEventItem> GetEventItem(const std::string& id) const;
    std::shared_ptr<AssistStewardActionItem> GetActionItem(const std::string& id) const;
    std::shared_ptr<AssistStewardLocationItem> GetLocationItem(const std::string& id) const;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Npc
