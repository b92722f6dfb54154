#pragma once

#include <functional>
#include <unordered_map>

#include "client/config/ZData.h"
#include "client/config/items/ItemConfig.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

/// What is known of items: those of its text, and any other as soon as somebody asks for it.
///
/// The text is an object of item objects by static id. Made with std::make_shared.
class BackpackTypeConfig final : public Protocol::ZData,
                                 public std::enable_shared_from_this<BackpackTypeConfig> {
public:
    using Item = std::shared_ptr<BackpackItemsDetailsConfig>;
    /// The item is none when there is no such one.
    using Callback = std::function<void(PropConfigSrc source, const Item& item)>;

    /// By static id.
    engine::OrderedMap<std::string, Item> Items;
    engine::OrderedMap<std::string, Item> ItemsByBusinessId;

    void ParseJson(const std::string& jsonStr) override;

    /// Calls back inside the call when the item is known.
    void GetItemsConfig(const std::string& staticId, const Callback& callback);
    void GetItemsConfig(const std::string& staticId, const std::string& businessId, const Callback& callback);

    // Ask the servers in any case. Who asks for the same item meanwhile gets the same answer.

    void DownloadConfig(const std::string& staticId, const Callback& callback);
    void DownloadConfig(const std::string& staticId, const std::string& businessId, const Callback& callback);
    /// By the component that it is in scenes.
    void DownloadConfigItemBySCID(const std::string& componentId, const Callback& callback);

    static std::string GET_BACKPACK_ITME_DETAILS(const std::string& staticId);
    static std::string GET_BACKPACK_ITME_DETAILS(const std::string& staticId, const std::string& businessId);
    static std::string GET_BACKPACK_ITME_DETAILS_BY_SCID(const std::string& componentId);

private:
    struct Wanted {
        /// Empty for an item that is asked for by its component.
        std::string staticId;
        std::string businessId;
    };

    void Download(const std::string& url, const Wanted& wanted, const Callback& callback);
    void TakeAnswer(const std::string& url, const Wanted& wanted, const std::string& text);
    static Item ReadAnswer(const Wanted& wanted, const std::string& text);
    void Tell(const std::string& url, PropConfigSrc source, const Item& item);

    /// By the address asked.
    std::unordered_map<std::string, std::vector<Callback>> m_waiting;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
