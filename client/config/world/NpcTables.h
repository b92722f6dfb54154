#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define::Npc {

/// A step in an NPC's routine: where the NPC goes, and what it does there.
struct AITree {
    int32_t ID = 0, PositionX = 0, PositionY = 0, PositionZ = 0, Speed = 0;
    std::string Name, Parm, AnimName;
};
BOOST_DESCRIBE_STRUCT(AITree, (), (ID, PositionX, PositionY, PositionZ, Speed, Name, Parm, AnimName))

/// A non-player character (NPC).
struct NonPlayerData {
    int32_t NpcId = 0;
    std::string NpcName;
    /// Ids of the NPC's lines in BubbleDialogData. At least one is required.
    std::vector<int32_t> BubbleDialogID;
    int32_t WalkSpeed = 0, RunSpeed = 0;
    /// Height above the NPC's position at which its name is shown.
    float BillBoardOffset = 0;
    int32_t NpcType = 0;
    std::string TypeParameter;
    std::vector<std::string> NpcScript;
    std::vector<Npc::AITree> AITree;
};
BOOST_DESCRIBE_STRUCT(NonPlayerData, (),
                      (NpcId, NpcName, WalkSpeed, RunSpeed, BillBoardOffset, NpcType, TypeParameter))

/// The NPCs. ParseJson() reads a JSON array of objects with the keys of NonPlayerData and the key "NpcID",
/// which repeats the id. Dialogs and scripts are lists separated by "|".
class NPCData final : public Protocol::ZData {
public:
    /// NPCs by the id under "NpcID".
    std::map<int32_t, std::shared_ptr<NonPlayerData>> NonPlayerDatas;

    void ParseJson(const std::string& jsonStr) override;
};

struct NpcBubble {
    int32_t BubbleDialogID = 0, Type = 0, Offset = 0;
    std::string Text, Face, Audio;
};
BOOST_DESCRIBE_STRUCT(NpcBubble, (), (BubbleDialogID, Type, Offset, Text, Face, Audio))

/// What NPCs say in speech bubbles.
class BubbleDialogData final : public Protocol::ZData {
public:
    std::map<int32_t, std::shared_ptr<NpcBubble>> NpcBubbles;

    void ParseJson(const std::string& jsonStr) override;
};

struct AssistStewardBaseItem {
    std::string Id;
    /// Item ids with counts, such as "1001=2,1002=5".
    std::string rewards;

    /// Returns how many of each item the player gets, by item id. Reads this from `rewards`. Throws if an
    /// item is listed twice, or if an id or count isn't a number.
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

/// What the steward, an NPC, can do and show. ParseJson() reads a JSON object with the lists "event",
/// "action" and "location".
class NPCExplore final : public Protocol::ZData {
public:
    template <typename Item>
    using List = std::vector<std::shared_ptr<Item>>;

    List<AssistStewardEventItem> EventItems;
    List<AssistStewardActionItem> ActionItems;
    List<AssistStewardLocationItem> LocationItems;

    void ParseJson(const std::string& jsonStr) override;

    // These functions return null if the id is unknown.

    std::shared_ptr<AssistStewardEventItem> GetEventItem(const std::string& id) const;
    std::shared_ptr<AssistStewardActionItem> GetActionItem(const std::string& id) const;
    std::shared_ptr<AssistStewardLocationItem> GetLocationItem(const std::string& id) const;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Npc
