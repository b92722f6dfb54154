#include "session/boards/SpaceSign.h"

#include "client/core/GlobalData.h"
#include "client/core/session/NetworkManager.h"
#include "client/ui/Utils.h"
#include "session/boards/Tap.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;

void SpaceSign::OnCreated() {
    Owner().GetOrAddComponent<Tap>()->onTap += {this, [this] { EnterSpace(); }};
}

void SpaceSign::EnterSpace() {
    // Let the loading screen prepare its pictures while the server answers.
    engine::MessageBus::Get().Post(Chosen, space);

    const auto onResponse = [](NetworkErrorCode code, const Text& text) {
        // After a success, there's nothing to do: an event follows when the server lets the player in.
        if (code == NetworkErrorCode::Success) return;
        engine::LogWarning("Can't enter the space of a sign: {0} {1}", ToString(code), text.value_or(""));
        Telvo::Zuzi::QEL::UI::Utils::ShowTips("way_closed");
    };
    NetworkManager::Instance()->EnterScene(GlobalData::Instance().curWorldId, space, /*zoneId=*/0,
                                           {this, onResponse});
}

}  // namespace Hotfix
