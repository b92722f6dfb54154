#pragma once

#include <optional>

#include "client/core/MessageNames.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Opens the web pages that others ask for ("NewOpenWeb"), and tells the balance when it has changed there.
class Pages : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Pages, (engine::Component), (), (), ())

private:
    void OnOpenWeb(const engine::Message& message);
    void TellCoins();
    void Close();
    void Forget();

    /// Since the first page was opened.
    std::optional<uint64_t> m_coins;
    /// Where the user arrived last.
    uint64_t m_space = 0;
};

}  // namespace Hotfix
