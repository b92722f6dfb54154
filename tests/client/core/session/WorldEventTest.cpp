#include "client/core/BasicTypeConvert.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/device/Preferences.h"
#include "tests/client/core/session/SessionTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace Proto = QELBase::Proto;
using Defines::WorldEventType;

// --- Entering a space

TEST_F(SessionTest, EntryIsReportedAfterThePossessionsOfTheUser) {
    EnterSpace(/*worldId=*/1, /*spaceId=*/2);
    EXPECT_EQ(TakeHeard(), (Lines{"CurrencyUpd", "PackageEnterWorldUpd", "TaskListQELBase", "TaskList",
                                  "TaskActivityListQELBase", "TaskActivityList", "EnterWorld"}));

    // Another space of the same world.
    EnterSpace(/*worldId=*/1, /*spaceId=*/3);
    EXPECT_EQ(TakeHeard(), (Lines{"CurrencyUpd", "PackageEnterWorldUpd", "TaskListQELBase", "TaskList",
                                  "TaskActivityListQELBase", "TaskActivityList", "SwitchScene"}));
    EXPECT_EQ(session->CurrentSpace->Id, 3u);
}

TEST_F(SessionTest, EntryWithoutWorldIsReportedAsLeaving) {
    EnterSpace(/*worldId=*/1, /*spaceId=*/2);
    TakeHeard();
    session->InitRotation = engine::Quaternion::Euler({0, 90, 0});

    // There must be an event even without a world, because the loading screen waits for one.
    const auto entry = std::make_shared<Defines::EnterWorldUpd>();
    entry->World = nullptr;
    entry->InitRotation.reset();
    session->OnReceiveData(WorldEventType::ENTER_WORLD_SUCCESS, {}, 0, entry);

    EXPECT_EQ(TakeHeard(), Lines{"LeaveWorld"});
    // The entry has no rotation either, so the last one stays.
    EXPECT_EQ(session->InitRotation, engine::Quaternion::Euler({0, 90, 0}));
}

// --- The connection

TEST_F(SessionTest, LoginFailureIsReportedWithItsCodes) {
    SendEvent(WorldEventType::LOGIN_FAILED, "no queue", /*errorCode=*/20001, /*detail=*/5);
    EXPECT_EQ(TakeHeard(),
              Lines{R"(LoginFailed {"errorCode":20001,"detailErrorCode":5,"message":"no queue"})"});

    // Without a message, there are only the codes.
    session->OnReceiveData(WorldEventType::LOGIN_FAILED, Defines::WorldErrorCode(20001), 5, {});
    EXPECT_EQ(TakeHeard(), Lines{R"(LoginFailed {"errorCode":20001,"detailErrorCode":5})"});
}

TEST_F(SessionTest, ConnectionIsReportedUntilTheClientEndsIt) {
    SendEvent(WorldEventType::LOGIN_WORLD_CONNECTED);
    SendEvent(WorldEventType::LOGIN_SUCCESS);
    EXPECT_EQ(TakeHeard(), (Lines{"Connect", "LoginSuccess"}));

    // The user has signed in on another device.
    SendEvent(WorldEventType::INTERACTION_UPD, Read<Proto::SCInteractionUpd>("strCmd:\"$replace_logout\""));
    EXPECT_EQ(TakeHeard(), Lines{"Disconnect ReplaceLogout"});

    SendEvent(WorldEventType::WORLD_DISCONNECTED);
    EXPECT_EQ(TakeHeard(), Lines{"Disconnect ReConnect Failed"});

    SendEvent(WorldEventType::LOGIN_WORLD_CONNECTED);
    TakeHeard();
    session->Disconnect(/*force=*/true);
    EXPECT_EQ(TakeHeard(), Lines{});
}

TEST_F(SessionTest, SpaceParametersSetVariablesAndAreStoredAndReportedInAnyCase) {
    EnterSpace(/*worldId=*/1, /*spaceId=*/2);
    TakeHeard();

    // Parameters are JSON with the variables of the space.
    session->SetSpaceParam(R"({"AllVars":{"door":"open","guests":5}})", /*isUpdate=*/true);
    const VarPool& variables = *session->CurrentSpace->Pool;
    EXPECT_EQ(Defines::VarText(variables.GetVar("door")), "open");
    EXPECT_EQ(Defines::VarText(variables.GetVar("guests")), "5");
    EXPECT_EQ(TakeHeard(), Lines{R"(SpaceChangeUpd {"AllVars":{"door":"open","guests":5}})"});

    // These set no variables.
    for (const char* text : {"", "{\"DelVars\":[]}", "[1", "7"}) {
        session->SetSpaceParam(text, /*isUpdate=*/true);
        EXPECT_EQ(engine::Preferences::Get().GetText("SpaceParam"), text);
        EXPECT_THAT(TakeHeard(), testing::ElementsAre(testing::StartsWith("SpaceChangeUpd")));
    }

    // The user has left the space.
    session->CurrentSpace = nullptr;
    session->SetSpaceParam(R"({"AllVars":{"door":"open"}})", /*isUpdate=*/true);
    EXPECT_EQ(session->CurrentSpaceInitParams, R"({"AllVars":{"door":"open"}})");
    EXPECT_EQ(TakeHeard(), Lines{R"(SpaceChangeUpd {"AllVars":{"door":"open"}})"});
}

TEST_F(SessionTest, UpdatedItemKeepsTheVariablesThatTheUpdateLeavesOut) {
    // Receives an update of item 9, and returns the variables that the item has then. Without variables, the
    // update has no pool.
    using Variables = std::map<std::string, std::string>;
    const auto updateItem = [&](const Variables& variables) {
        const auto items = std::make_shared<Defines::PackItems>();
        const auto item = items->MapUpdate[9] = std::make_shared<Defines::PackItem>();
        if (!variables.empty()) item->Pool = std::make_shared<VarPool>();
        for (const auto& [name, value] : variables)
            item->Pool->AllVars[name] = std::make_shared<VarObj>(value, true, true, true);
        session->SendPackItemChange(items, NetworkEvent::PackageUpd);

        Variables stored;
        for (const auto& [name, value] : GlobalData::Instance().mapPackItem.at(9)->Pool->AllVars)
            stored[name] = Defines::VarText(value->Var);
        return stored;
    };
    updateItem({{"colour", "red"}, {"size", "1"}});
    const Variables all = {{"colour", "red"}, {"size", "2"}, {"weight", "3"}};
    EXPECT_EQ(updateItem({{"size", "2"}, {"weight", "3"}}), all);
    EXPECT_EQ(updateItem({}), all);

    // When the user enters a world, the list is complete. So item 9 belongs to the previous account.
    const auto complete = std::make_shared<Defines::PackItems>();
    complete->MapUpdate[7] = std::make_shared<Defines::PackItem>();
    session->SendPackItemChange(complete, NetworkEvent::PackageEnterWorldUpd);
    EXPECT_THAT(GlobalData::Instance().mapPackItem, testing::ElementsAre(testing::Key(7)));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
