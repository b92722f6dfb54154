#include "client/config/world/NpcTables.h"

#include <algorithm>

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"

namespace Telvo::Zuzi::QEL::Config::Define::Npc {

using engine::JsonData;

namespace {

/// Makes an item for each element of the list under `key`. `read` copies an element's values to its item.
template <typename Item, typename Read>
NPCExplore::List<Item> ReadItems(const JsonData& lists, std::string_view key, Read&& read) {
    NPCExplore::List<Item> items;
    for (const JsonData& json : ListAt(lists, key)) {
        items.push_back(std::make_shared<Item>());
        read(json, *items.back());
    }
    return items;
}

template <typename Item>
std::shared_ptr<Item> Find(const NPCExplore::List<Item>& items, const std::string& id) {
    const auto found = std::ranges::find(items, id, [](const auto& item) { return item->Id; });
    return found == items.end() ? nullptr : *found;
}

}  // namespace

void NPCData::ParseJson(const std::string& jsonStr) {
    ForEachRow<NPCData>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        const auto npc = std::make_shared<NonPlayerData>();
        ReadRow(json, *npc);
        // Throws if there are no ids: an NPC needs at least one dialog.
        npc->BubbleDialogID = ParseNumbers<int32_t>(json.GetValue("BubbleDialogID", ""), "|");
        npc->NpcScript = engine::Split(json.GetValue("NpcScript", ""), "|");
        // The steps of the NPC's routine.
        for (const JsonData& step : ListAt(json, "AITree")) ReadRow(step, npc->AITree.emplace_back());
        // Each row repeats the key "NpcId" as "NpcID". The map uses the second one.
        NonPlayerDatas[json.GetValue("NpcID", 0)] = npc;
    });
}

void BubbleDialogData::ParseJson(const std::string& jsonStr) {
    ForEachRow<BubbleDialogData>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        const auto bubble = std::make_shared<NpcBubble>();
        ReadRow(json, *bubble);
        NpcBubbles[bubble->BubbleDialogID] = bubble;
    });
}

std::map<int64_t, int32_t> AssistStewardBaseItem::GetRewardData() const {
    std::map<int64_t, int32_t> counts;
    for (const std::string& reward : engine::Split(rewards, ",")) {
        // A reward has the form "item id=count". Ignore other texts: if there are no rewards, the text is
        // empty.
        const std::vector<std::string> pieces = engine::Split(reward, "=");
        if (pieces.size() != 2) continue;
        const bool isNew =
            counts.emplace(ParseNumber<int64_t>(pieces[0]), ParseNumber<int32_t>(pieces[1])).second;
        if (!isNew) throw engine::InvalidArgumentError("The rewards name an item twice: " + rewards);
    }
    return counts;
}

/// Reads what the steward, an NPC, can do and show.
void NPCExplore::ParseJson(const std::string& jsonStr) {
    const JsonData lists = JsonData::Parse(jsonStr);
    // Read all lists before changing any member: if the text is invalid, the old lists stay.
    auto events = ReadItems<AssistStewardEventItem>(lists, "event", [](const JsonData& json, auto& item) {
        item.Id = TextAt(json, "event_id");
        item.Title = TextAt(json, "event_title");
        // The table has no rewards for events.
    });
    auto actions = ReadItems<AssistStewardActionItem>(lists, "action", [](const JsonData& json, auto& item) {
        item.Id = TextAt(json, "action_id");
        item.Desc = TextAt(json, "description");
        item.Summary = TextAt(json, "summary");
        item.PlayAction = TextAt(json, "play_action");
        item.rewards = TextAt(json, "ac_rewards");
    });
    auto locations =
        ReadItems<AssistStewardLocationItem>(lists, "location", [](const JsonData& json, auto& item) {
            item.Id = TextAt(json, "location_id");
            item.Name = TextAt(json, "location_name");
            item.rewards = TextAt(json, "lo_rewards");
        });

    EventItems = std::move(events);
    ActionItems = std::move(actions);
    LocationItems = std::move(locations);
}

std::shared_ptr<AssistStewardEventItem> NPCExplore::GetEventItem(const std::string& id) const {
    return Find(EventItems, id);
}

std::shared_ptr<AssistStewardActionItem> NPCExplore::GetActionItem(const std::string& id) const {
    return Find(ActionItems, id);
}

std::shared_ptr<AssistStewardLocationItem> NPCExplore::GetLocationItem(const std::string& id) const {
    return Find(LocationItems, id);
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Npc
