#include "session/figure/Townsman.h"

#include "client/core/objects/NetworkNpc.h"
#include "client/core/objects/NetworkSetting.h"
#include "session/figure/CharacterTag.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::NetworkObject;
using Telvo::Zuzi::QEL::MetaCore::NetworkSetting;

/// Prepares the tag above the resident's head. The name appears when the server has told who this is.
void Townsman::OnCreated() {
    const auto tag = Owner().GetOrAddComponent<CharacterTag>();
    const auto figure = Owner().GetComponentBelow<Figure>(/*withInactive=*/true);
    const auto placeTag = [tag = engine::Ref(tag.Get()), figure = engine::Ref(figure.Get())] {
        constexpr float MetresAboveHead = 0.45f;
        tag->PlaceAt(figure->HeadHeight() + MetresAboveHead);
    };
    // Each look can change the height of the head.
    figure->OnDressed += {this, placeTag};
    Owner().GetOrAddComponent<NetworkObject>()->OnIDChanged += {this, &Townsman::ShowName};
}

/// Called when the server has told which resident this is.
void Townsman::ShowName(uint64_t id) {
    const auto npc = NetworkSetting::Instance()->GetNpc(id);
    if (!npc || !npc->Info()->Name) return;
    Owner().GetOrAddComponent<CharacterTag>()->Show(*npc->Info()->Name, id);
}

}  // namespace Hotfix
