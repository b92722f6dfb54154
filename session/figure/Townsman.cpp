#include "session/figure/Townsman.h"

#include "client/core/objects/NetworkNpc.h"
#include "client/core/objects/NetworkSetting.h"
#include "session/figure/CharacterTag.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::NetworkObject;
using Telvo::Zuzi::QEL::MetaCore::NetworkSetting;

void Townsman::OnCreated() {
    const auto tag = Owner().GetOrAddComponent<CharacterTag>();
    const auto figure = Owner().GetComponentBelow<Figure>(/*withInactive=*/true);
    const auto placeTag = [tag = engine::Ref(tag.Get()), figure = engine::Ref(figure.Get())] {
        constexpr float AboveHead = 0.45f;
        tag->PlaceAt(figure->HeadHeight() + AboveHead);
    };
    figure->OnDressed += {this, placeTag};
    Owner().GetOrAddComponent<NetworkObject>()->OnIDChanged += {this, &Townsman::ShowName};
}

void Townsman::ShowName(uint64_t id) {
    const auto npc = NetworkSetting::Instance()->GetNpc(id);
    if (!npc || !npc->Info()->Name) return;
    Owner().GetOrAddComponent<CharacterTag>()->Show(*npc->Info()->Name, id);
}

}  // namespace Hotfix
