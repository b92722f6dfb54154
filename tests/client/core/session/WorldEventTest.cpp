#include "client/core/BasicTypeConvert.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/device/Preferences.h"
#include "tests/client/core/session/SessionTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace Proto = QELBase::Proto;

TEST_F(SessionTest, AnEntryTellsWhatTheUserHasAndThenWhereItIs) {
    Enter(1, 2);
    const Lines possessions = {"CurrencyUpd", "PackageEnterWorldUpd",    "TaskListQELBase",
                               "TaskList",    "TaskActivityListQELBase", "TaskActivityList"};
    Lines expected = possessions;
    expected.push_back("EnterWorld");
    EXPECT_EQ(TakeHeard(), expected);

    Enter(1, 3);
    expected.back() = "SwitchScene";
    EXPECT_EQ(TakeHeard(), expected);
    EXPECT_EQ(session->CurrentSpace->Id, 3u);

    // If the server's message about entering a space has no player and no world, `session` still raises an
    // event, so that the loading screen closes. InitRotation doesn't change.
    const auto entry = std::make_shared<Defines::EnterWorldUpd>();
    session->InitRotation = engine::Quaternion::Euler({0, 90, 0});
    session->OnReceiveData(Defines::WorldEventType::ENTER_WORLD_SUCCESS, {}, 0, entry);
    EXPECT_EQ(TakeHeard(), Lines{"LeaveWorld"});
    EXPECT_EQ(session->InitRotation, engine::Quaternion::Euler({0, 90, 0}));
}

TEST_F(SessionTest, LoginAndConnection) {
    library.WorldEvent(7, "x", 20001, 5);
    session->OnReceiveData(Defines::WorldEventType::LOGIN_FAILED, Defines::WorldErrorCode(20001), 5, {});
    library.WorldEvent(6);
    library.WorldEvent(0);
    library.WorldEvent(14, Read<Proto::SCInteractionUpd>("strCmd:\"$replace_logout\""));
    library.WorldEvent(12);
    session->Disconnect(true);
    EXPECT_EQ(TakeHeard(),
              (Lines{R"(LoginFailed {"errorCode":20001,"detailErrorCode":5,"message":"x"})",
                     R"(LoginFailed {"errorCode":20001,"detailErrorCode":5})", "Connect", "LoginSuccess",
                     "Disconnect ReplaceLogout", "Disconnect ReConnect Failed"}));
}

TEST_F(SessionTest, SpaceParametersOfAnyKindAreKept) {
    Enter(1, 2);
    TakeHeard();
    const auto variable = [&](const char* name) {
        return Defines::VarText(session->CurrentSpace->Pool->GetVar(name));
    };
    session->SetSpaceParam(R"({"AllVars":{"door":"open","n":5}})", true);
    EXPECT_EQ(variable("door") + variable("n"), "open5");
    for (const char* text : {"", "{\"DelVars\":[]}", "[1", "7"}) {
        session->SetSpaceParam(text, true);
        EXPECT_EQ(engine::Preferences::Get().GetText("SpaceParam"), text);
    }
    session->CurrentSpace = nullptr;
    session->SetSpaceParam(R"({"AllVars":{"a":"b"}})", true);
    EXPECT_EQ(session->CurrentSpaceInitParams, R"({"AllVars":{"a":"b"}})");
    EXPECT_EQ(TakeHeard().size(), 6u);
}

TEST_F(SessionTest, ItemsKeepTheVariablesThatAChangeLeavesOut) {
    using Variables = std::map<std::string, std::string>;
    const auto change = [&](const Variables& variables) {
        const auto items = std::make_shared<Defines::PackItems>();
        const auto item = items->MapUpdate[9] = std::make_shared<Defines::PackItem>();
        item->Pool = std::make_shared<VarPool>();
        for (const auto& [name, value] : variables)
            item->Pool->AllVars[name] = std::make_shared<VarObj>(value, true, true, true);
        if (variables.empty()) item->Pool = nullptr;
        session->SendPackItemChange(items, NetworkEvent::PackageUpd);
        Variables stored;
        for (const auto& [name, value] : GlobalData::Instance().mapPackItem.at(9)->Pool->AllVars)
            stored[name] = Defines::VarText(value->Var);
        return stored;
    };
    change({{"a", "1"}, {"b", "1"}});
    const Variables all = {{"a", "1"}, {"b", "2"}, {"c", "2"}};
    EXPECT_EQ(change({{"b", "2"}, {"c", "2"}}), all);
    EXPECT_EQ(change({}), all);

    // When the user enters a world, the server sends a complete list of items, which replaces the items of
    // the previous account.
    const auto complete = std::make_shared<Defines::PackItems>();
    complete->MapUpdate[7] = std::make_shared<Defines::PackItem>();
    session->SendPackItemChange(complete, NetworkEvent::PackageEnterWorldUpd);
    EXPECT_THAT(GlobalData::Instance().mapPackItem, testing::ElementsAre(testing::Key(7)));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
