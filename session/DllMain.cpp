#include "client/config/TableText.h"
#include "client/core/Localization.h"
#include "engine/script/ModuleTable.h"
#include "session/ConnectionNotices.h"
#include "session/Controls.h"
#include "session/Menu.h"
#include "session/Scenery.h"
#include "session/Session.h"
#include "session/SidePanel.h"
#include "session/User.h"
#include "session/WebPages.h"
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

// The session module. In production, clients download it, and it takes control of the client once the user
// has signed in.

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::Localization;

class DllMain {
public:
    /// Loads the current texts of the UI, because the first page already needs them. Until now, the client
    /// has used the texts that it was shipped with.
    static void DllLoaded() {
        engine::CatchAndLog("Texts", [] {
            Localization::LoadCSV(Telvo::Zuzi::QEL::Config::LoadTextNow(Localization::OwnTable));
        });
    }
    /// Called when the module has been loaded. Creates the components that control the client from now on.
    static void Main(int /*platform*/) {
        engine::SceneObject* module = engine::SceneObject::Create("Session module");
        module->SurviveSceneLoads();
        module->AddComponent<Avatars>();
        module->AddComponent<Controls>();
        module->AddComponent<ConnectionNotices>();
        module->AddComponent<WebPages>();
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
