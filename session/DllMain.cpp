#include "client/config/TableText.h"
#include "client/core/Localization.h"
#include "engine/script/ModuleTable.h"
#include "session/Controls.h"
#include "session/Menu.h"
#include "session/Notices.h"
#include "session/Pages.h"
#include "session/Scenery.h"
#include "session/Session.h"
#include "session/SidePanel.h"
#include "session/User.h"
#include "session/boards/Boards.h"
#include "session/boards/SpaceSign.h"
#include "session/figure/Townsman.h"
#include "session/fitting/FittingRoom.h"
#include "session/guests/Avatars.h"
#include "session/guests/ScreenChoices.h"
#include "session/people/TownGuide.h"
#include "session/social/SocialButton.h"
#include "session/social/SocialPanel.h"
#include "session/talk/ShowScreen.h"
#include "session/talk/VoiceSettings.h"
#include "session/talk/Volumes.h"

// The session module: what the client downloads in production and lets drive it once the account is signed
// in.

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::Localization;

class DllMain {
public:
    /// Until here only the shipped texts were there, and the first page already shows some.
    static void DllLoaded() {
        engine::Guarded("Texts", [] {
            Localization::LoadCSV(Telvo::Zuzi::QEL::Config::LoadTextNow(Localization::OwnTable));
        });
    }
    /// Takes over the client.
    static void Main(int /*platform*/) {
        engine::SceneObject* module = engine::SceneObject::Create("Session module");
        module->SurviveSceneLoads();
        module->AddComponent<Avatars>();
        module->AddComponent<Controls>();
        module->AddComponent<Notices>();
        module->AddComponent<Pages>();
        module->AddComponent<Scenery>();
        module->AddComponent<Volumes>();
        module->AddComponent<User>();
        module->AddComponent<Session>();
    }

    BOOST_DESCRIBE_CLASS(DllMain, (), (DllLoaded, Main), (), ())
};

}  // namespace Hotfix

SCRIPT_MODULE("TLHotfix", table) {
    table.Add<Hotfix::DllMain>();
    table.Add<Hotfix::Avatars>();
    table.Add<Hotfix::Face>();
    table.Add<Hotfix::Figure>();
    table.Add<Hotfix::FittingRoom>();
    table.Add<Hotfix::FriendPage>();
    table.Add<Hotfix::FriendsPage>();
    table.Add<Hotfix::MessageColumn>();
    table.Add<Hotfix::MessageLine>();
    table.Add<Hotfix::NewsBoard>();
    table.Add<Hotfix::PersonRow>();
    table.Add<Hotfix::ScreenChoices>();
    table.Add<Hotfix::Session>();
    table.Add<Hotfix::SettingsPart>();
    table.Add<Hotfix::ShopSign>();
    table.Add<Hotfix::ShowScreen>();
    table.Add<Hotfix::SidePanel>();
    table.Add<Hotfix::SocialButton>();
    table.Add<Hotfix::SocialPanel>();
    table.Add<Hotfix::SpaceSign>();
    table.Add<Hotfix::TalkPage>();
    table.Add<Hotfix::TalkRow>();
    table.Add<Hotfix::TalksPage>();
    table.Add<Hotfix::Townsman>();
    table.Add<Hotfix::VoiceSettings>();
    table.Add<Hotfix::Mirror>();
    table.Add<Square::TownGuide>();
}
