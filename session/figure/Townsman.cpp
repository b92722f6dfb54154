#include "session/figure/Townsman.h"

#include "client/core/objects/NetworkNpc.h"
#include "client/core/objects/NetworkSetting.h"
#include "session/figure/Names.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::NetworkObject;
using Telvo::Zuzi::QEL::MetaCore::NetworkSetting;

void Townsman::OnCreated() {
    constexpr float AboveHead = 0.45f;
    const auto names = Owner().GetOrAddComponent<Names>();
    const auto figure = Owner().GetComponentBelow<Figure>(true);
    figure->OnDressed += {this, [names = engine::Ref(names.Get()), figure = engine::Ref(figure.Get())] {
                              names->PlaceAt(figure->HeadHeight() + AboveHead);
                          }};
    Owner().GetOrAddComponent<NetworkObject>()->OnIDChanged += {this, &Townsman::Introduce};
}

void Townsman::Introduce(uint64_t id) {
    const auto npc = NetworkSetting::Instance()->GetNpc(id);
    if (npc && npc->Info()->Name) Owner().GetOrAddComponent<Names>()->Show(*npc->Info()->Name, id);
}

}  // namespace Hotfix
