#include "session/fitting/FittingRoom.h"

#include "client/config/IConfigManager.h"
#include "client/config/avatar/ControlTables.h"
#include "client/core/GlobalData.h"
#include "client/core/Localization.h"
#include "client/core/session/NetworkManager.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "client/ui/UIManager.h"
#include "client/ui/Utils.h"
#include "client/world/protocol/IWorldService.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/scene/Answer.h"
#include "session/User.h"
#include "session/talk/Calls.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using namespace Config::Define::Avatar;
using MetaCore::GlobalData;
using MetaCore::Localization;
using MetaCore::NetworkErrorCode;
using MetaCore::NetworkManager;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::InputSDK::MoveTeleport;
using Telvo::APPFramework::InputSDK::Player;
using Telvo::APPFramework::Utility::App;
using World::Protocol::IWorldService;

namespace {

constexpr const char* View = "UI/FittingRoom.prefab";

}  // namespace

void FittingRoom::Open() { UI::UIManager::Instance()->OpenWindow(View); }

void FittingRoom::Close() { UI::UIManager::Instance()->CloseWindowAndDestroy(View); }

void FittingRoom::OnEnabled() {
    // A loading picture hides the window for a while, and ends a Save() that still waits for its answer.
    footer->Find("Save")->GetComponent<engine::ui::Button>()->SetInteractable(true);
    m_role = ServiceManager::Get<IWorldService>()->GetCurrentPlayer();
    // Whoever comes back from another device may have dressed there.
    if (m_draft && m_draft->Write() == m_kept) StartTask(Begin());
}

void FittingRoom::OnStarted() {
    m_shelf = std::make_unique<Shelf>(*templates);
    const auto press = [this](const char* button, engine::Event<>::Handler action) {
        Owner().Find(button)->GetComponent<engine::ui::Button>()->onClick += std::move(action);
    };
    press("Back", {this, &FittingRoom::GoBack});
    press("Panel/Footer/Reset", {this, &FittingRoom::Reset});
    press("Panel/Footer/Save", {this, [this] { StartTask(Save()); }});
    // Whoever stands before the mirror stays where they are.
    m_walk = Player::Instance()->GetComponent<MetaCore::PlayerJoystickController>();
    m_jumps = MoveTeleport::instance();
    LetWalk(false);
    StartTask(Begin());
}

void FittingRoom::OnFrame() {
    // During a call its card lies above the mirror, and not over somebody's hair. With a headset on it hangs
    // above the whole room.
    constexpr float Card = 200;
    const bool isBelow = Model<Calls>().CurrentState() > Calls::State::Person && !App::IsVR();
    const float above = isBelow ? Card : 0;
    engine::RectangleTransform& room = *engine::RectangleTransform::Of(*mirror->Owner().Parent());
    if (room.SizeDelta().y == -above) return;
    room.SetSizeDelta({room.SizeDelta().x, -above});
    room.SetAnchoredPosition({0, -above / 2});
}

void FittingRoom::OnDestroyed() {
    m_draft = nullptr;
    LetWalk(true);
}

void FittingRoom::GoBack() {
    if (!m_draft || m_draft->Write() == m_kept) return Close();
    m_question.Ask(Localization::Get("fitting_leaves"), Localization::Get("fitting_leaves_text"),
                   Localization::Get("fitting_stay"), Localization::Get("fitting_leave"), [](bool leaves) {
                       if (leaves) Close();
                   });
}

void FittingRoom::LetWalk(bool walks) {
    if (m_walk) m_walk->SetPlayerMoveAndRotateState(walks, walks);
    if (m_jumps) m_jumps->SetEnabled(walks);
}

engine::Task<> FittingRoom::Begin() {
    // Once a lost line is given up, nobody knows the user's look until the next login. Whatever stood here in
    // its place would be saved over it.
    if (m_role) {
        Look look{m_role->Equipment, m_role->SurfaceEx};
        co_await Embody(m_role->StaticId == AvatarDefine::AVATAR_STANDARD_FEMALE_ID, std::move(look));
    }
    if (m_draft) {
        m_kept = m_draft->Write();
        AddPages();
        ShowPage(m_page);
    } else {
        UI::Utils::ShowTips("fitting_closed");
        Close();
    }
}

engine::Task<> FittingRoom::Embody(bool woman, Look look) {
    const auto& tables = GlobalData::Instance().MainConfig;
    const auto body = co_await Wardrobe::Instance()->FetchBody(woman);
    const auto controls = tables ? tables->GetConfig<CustomizationAvatarControlData>() : nullptr;
    const auto face = tables ? tables->GetConfig<CustomizationAvatarFaceNodeData>() : nullptr;
    if (!body || !controls || !face) co_return;
    m_body = body;
    m_draft = std::make_unique<Draft>(*body, face->FaceNodeSet, Limits(*controls));
    m_draft->Read(look);
    mirror->Place(body).OnDressed += {this, [this] { m_shelf->Refresh(); }};
    ClothesChanged();
}

engine::Task<> FittingRoom::Save() {
    if (!m_draft) co_return;
    // Between a login and its loading picture the room still shows the look of before.
    if (ServiceManager::Get<IWorldService>()->GetCurrentPlayer() != m_role)
        co_return UI::Utils::ShowTips("fitting_unsaved");
    const engine::Ref<engine::ui::Button> button = footer->Find("Save")->GetComponent<engine::ui::Button>();
    button->SetInteractable(false);
    const double pressed = engine::Now();
    const Look look = m_draft->Write();
    const bool woman = m_draft->gender == Draft::Gender::Female;
    const auto body = static_cast<uint64_t>(m_body->staticId);
    const engine::Answer<NetworkErrorCode, MetaCore::Text> answer;
    NetworkManager::Instance()->ChangeRole({}, true, body, true, woman, false, 0, "", look.equipment,
                                           look.surfaceEx, answer);
    constexpr double Limit = 20;
    const auto got = co_await answer.Within(Limit);
    const bool saved = got && std::get<0>(*got) == NetworkErrorCode::Success;
    UI::Utils::ShowTips(saved ? "fitting_saved" : "fitting_unsaved");
    if (saved) {
        m_kept = look;
        // The second click of two would press what lies behind the room, as a talk's "send".
        constexpr double Reaction = 0.5;
        co_await engine::Seconds(pressed + Reaction - engine::Now());
        // What was chosen meanwhile isn't saved yet.
        if (m_draft->Write() == look) co_return Close();
    }
    button->SetInteractable(true);
}

// --- After a change

void FittingRoom::Reset() {
    if (!m_draft) return;
    m_draft->shape.Reset(m_page == Page::Face ? Mould::ControlType::CONTROL_HEAD
                                              : Mould::ControlType::CONTROL_BODY);
    ShapeChanged();
    m_shelf->Refresh();
}

void FittingRoom::ClothesChanged() {
    mirror->Shown()->Wear(m_draft->Write());
    StartTask(LearnMaterials());
    m_shelf->Refresh();
}

void FittingRoom::ShapeChanged() {
    if (mirror->Shown()->IsDressed()) mirror->Shown()->Shape(m_draft->shape.Write());
}

void FittingRoom::ColoursChanged() {
    mirror->Shown()->Dye(m_draft->colours);
    m_shelf->Refresh();
}

engine::Task<> FittingRoom::LearnMaterials() {
    std::vector<Draft::Item> worn;
    for (const auto& [part, item] : m_draft->Worn()) worn.push_back(item);
    for (const Draft::Item& item : worn) {
        const std::string model = m_draft->ModelOf(item);
        if (!m_materials.contains(model))
            m_materials[model] = co_await Wardrobe::Instance()->FetchMaterials(model);
    }
    m_shelf->Refresh();
}

FittingRoom::Materials FittingRoom::Dyeable(const Draft::Item& item) const {
    const auto known = m_materials.find(m_draft->ModelOf(item));
    if (known == m_materials.end()) return {};
    // Sleeves bring some skin along, hats some hair, and shoes have the same soles.
    const bool isHair = ModelEquipmentPartEnum{item.equipType} == ModelEquipmentPartEnum::头发;
    Materials materials;
    for (const std::string& material : known->second) {
        if (isHair || material.starts_with("Wear_")) materials.push_back(material);
    }
    return materials;
}

}  // namespace Hotfix
