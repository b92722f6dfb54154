#pragma once

#include <functional>
#include <unordered_map>

#include "client/config/ZData.h"
#include "client/config/items/ItemConfig.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

/// The table of items that users can own, such as clothes. Items that aren't in the table are requested from
/// the servers when they are needed.
///
/// ParseJson() reads a JSON object with static ids as keys and items as values. Create the table with
/// std::make_shared.
class BackpackTypeConfig final : public Protocol::ZData,
                                 public std::enable_shared_from_this<BackpackTypeConfig> {
public:
    using Item = std::shared_ptr<BackpackItemsDetailsConfig>;
    /// Callback for a requested item. `item` is null if the item doesn't exist or the request failed.
    using Callback = std::function<void(PropConfigSrc source, const Item& item)>;

    /// Items by static id.
    engine::OrderedMap<std::string, Item> Items;
    engine::OrderedMap<std::string, Item> ItemsByBusinessId;

    void ParseJson(const std::string& jsonStr) override;

    /// The next two functions pass an item to `callback`. If the item is known, they do so before they
    /// return; otherwise they request it from the servers.
    void GetItemsConfig(const std::string& staticId, const Callback& callback);
    void GetItemsConfig(const std::string& staticId, const std::string& businessId, const Callback& callback);

    // The next three functions request the item from the servers even if it's known. If a request for the
    // same item is already running, they wait for its response instead of sending another.

    void DownloadConfig(const std::string& staticId, const Callback& callback);
    void DownloadConfig(const std::string& staticId, const std::string& businessId, const Callback& callback);
    /// Requests the item that belongs to the scene component `componentId`.
    void DownloadConfigItemBySCID(const std::string& componentId, const Callback& callback);

    static std::string GET_BACKPACK_ITME_DETAILS(const std::string& staticId);
    static std::string GET_BACKPACK_ITME_DETAILS(const std::string& staticId, const std::string& businessId);
    static std::string GET_BACKPACK_ITME_DETAILS_BY_SCID(const std::string& componentId);

private:
    struct ItemIds {
        /// Empty if the item is requested by component id.
        std::string staticId;
        std::string businessId;
    };

    void Download(const std::string& url, const ItemIds& ids, const Callback& callback);
    void HandleResponse(const std::string& url, const ItemIds& ids, const std::string& text);
    static Item ParseResponse(const ItemIds& ids, const std::string& text);
    static void LogMissingItem(const ItemIds& ids);
    void RunCallbacks(const std::string& url, PropConfigSrc source, const Item& item);

    /// Callbacks of running requests, by URL.
    std::unordered_map<std::string, std::vector<Callback>> m_waiting;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
