#pragma once

#include <optional>

#include "client/core/MessageNames.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Opens a web page in a window whenever other code posts the topic Message::Type::OpenWeb. Such a page can
/// be a shop, where the user's number of coins changes. So after the first page, a toast shows this number
/// each time it changes.
class WebPages : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(WebPages, (engine::Component), (), (), ())

private:
    void OnOpenWeb(const engine::Message& message);
    void OnCoreEvent(const std::shared_ptr<Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent>& event);
    void ShowCoinToast();
    void Close();
    void ClearUserData();

    /// The user's last known number of coins. If it changes after a web page was opened, which may be a shop,
    /// a toast shows the new number. std::nullopt until the first page is opened.
    std::optional<uint64_t> m_knownCoins;
    /// Id of the space that the user has entered last.
    uint64_t m_space = 0;
};

}  // namespace Hotfix
