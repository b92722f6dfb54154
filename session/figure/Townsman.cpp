#include "session/figure/Townsman.h"

#include "client/core/objects/NetworkNpc.h"
#include "client/core/objects/NetworkSetting.h"
#include "session/figure/CharacterTag.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::NetworkObject;
using Telvo::Zuzi::QEL::MetaCore::NetworkSetting;

void Townsman::OnCreated() {
    constexpr float AboveHead = 0.45f;
    const auto tag = Owner().GetOrAddComponent<CharacterTag>();
    const auto figure = Owner().GetComponentBelow<Figure>(true);
    figure->OnDressed += {this, [tag = engine::Ref(tag.Get()), figure = engine::Ref(figure.Get())] {
                              tag->PlaceAt(figure->HeadHeight() + AboveHead);
                          }};
    Owner().GetOrAddComponent<NetworkObject>()->OnIDChanged += {this, &Townsman::ShowName};
}

void Townsman::ShowName(uint64_t id) {
    const auto npc = NetworkSetting::Instance()->GetNpc(id);
    if (npc && npc->Info()->Name) Owner().GetOrAddComponent<CharacterTag>()->Show(*npc->Info()->Name, id);
}

}  // namespace Hotfix
