#include "engine/script/ModuleTable.h"
#include "outside/logic/hotfix/Controls.h"
#include "outside/logic/hotfix/Guide.h"
#include "outside/logic/hotfix/Menu.h"
#include "outside/logic/hotfix/Notices.h"
#include "outside/logic/hotfix/Pages.h"
#include "outside/logic/hotfix/Scenery.h"
#include "outside/logic/hotfix/Session.h"
#include "outside/logic/hotfix/assistant/Assistant.h"
#include "outside/logic/hotfix/boards/Boards.h"
#include "outside/logic/hotfix/boards/SpaceSign.h"
#include "outside/logic/hotfix/figure/Avatars.h"
#include "outside/logic/hotfix/figure/Townsman.h"
#include "outside/logic/hotfix/fitting/FittingRoom.h"
#include "outside/logic/hotfix/guests/ScreenChoices.h"
#include "outside/logic/hotfix/guests/Theatre.h"
#include "outside/logic/hotfix/talk/Calls.h"
#include "outside/logic/hotfix/talk/ShowScreen.h"
#include "outside/logic/hotfix/talk/VoiceBar.h"
#include "outside/logic/hotfix/talk/VoiceSettings.h"
#include "outside/logic/hotfix/talk/Volumes.h"
#include "outside/logic/scripts/people/TownGuide.h"

// The session module: what the client downloads in production and lets drive it once the account is signed
// in.

namespace Hotfix {

class DllMain {
public:
    static void DllLoaded() {}
    /// Takes over the client.
    static void Main(int /*platform*/) {
        engine::SceneObject* module = engine::SceneObject::Create("Session module");
        module->SurviveSceneLoads();
        module->AddComponent<Avatars>();
        module->AddComponent<Controls>();
        module->AddComponent<Notices>();
        module->AddComponent<Pages>();
        module->AddComponent<Guide>();
        module->AddComponent<Menu>();
        module->AddComponent<Scenery>();
        module->AddComponent<VoiceBar>();
        module->AddComponent<Volumes>();
        module->AddComponent<Calls>();
        module->AddComponent<Assistant>();
        module->AddComponent<Theatre>();
        module->AddComponent<Session>();
    }

    BOOST_DESCRIBE_CLASS(DllMain, (), (DllLoaded, Main), (), ())
};

}  // namespace Hotfix

SCRIPT_MODULE("TLHotfix", table) {
    table.Add<Hotfix::DllMain>();
    table.Add<Hotfix::Avatars>();
    table.Add<Hotfix::Figure>();
    table.Add<Hotfix::FittingRoom>();
    table.Add<Hotfix::NewsBoard>();
    table.Add<Hotfix::ScreenChoices>();
    table.Add<Hotfix::Session>();
    table.Add<Hotfix::SettingsPart>();
    table.Add<Hotfix::ShopSign>();
    table.Add<Hotfix::ShowScreen>();
    table.Add<Hotfix::SpaceSign>();
    table.Add<Hotfix::Townsman>();
    table.Add<Hotfix::VoiceSettings>();
    table.Add<Hotfix::Mirror>();
    table.Add<Square::TownGuide>();
}
