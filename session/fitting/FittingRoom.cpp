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
#include "engine/scene/AwaitableCallback.h"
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
    // Enable the save button again. If a loading screen hides the window during Save(), that task ends before
    // it can enable the button.
    footer->Find("Save")->GetComponent<engine::ui::Button>()->SetInteractable(true);
    m_playerRecord = ServiceManager::Get<IWorldService>()->GetCurrentPlayer();
    // The user may have changed the look on another device. Load it, unless there are unsaved changes.
    if (m_draft && !HasUnsavedChanges()) StartTask(LoadLook());
}

void FittingRoom::OnStarted() {
    m_listFiller = std::make_unique<ListFiller>(*templates);
    const auto connect = [this](const char* button, engine::Event<>::Handler action) {
        Owner().Find(button)->GetComponent<engine::ui::Button>()->onClick += std::move(action);
    };
    connect("Back", {this, &FittingRoom::AskToClose});
    connect("Panel/Footer/Reset", {this, &FittingRoom::Reset});
    connect("Panel/Footer/Save", {this, [this] { StartTask(Save()); }});

    // Keep the player from moving while the window is open.
    m_walkControl = Player::Instance()->GetComponent<MetaCore::PlayerJoystickController>();
    m_teleportControl = MoveTeleport::instance();
    SetCanMove(false);

    StartTask(LoadLook());
}

void FittingRoom::OnFrame() {
    // During a call, make room for the call's card above the mirror, so that it doesn't cover the figure's
    // head. In a headset, the card hangs above the whole window.
    constexpr float CardHeight = 200;
    const bool needsRoom = UserPart<Calls>().HasCall() && !App::IsVR();
    const float roomAbove = needsRoom ? CardHeight : 0;
    engine::RectangleTransform& frame = *engine::RectangleTransform::Of(*mirror->Owner().Parent());
    if (frame.SizeDelta().y == -roomAbove) return;
    // Make the frame shorter, and move its middle down by half of that, so that its lower edge stays in
    // place.
    frame.SetSizeDelta({frame.SizeDelta().x, -roomAbove});
    frame.SetAnchoredPosition({0, -roomAbove / 2});
}

void FittingRoom::OnDestroyed() {
    // This also destroys the invisible body that the draft shapes.
    m_draft = nullptr;
    SetCanMove(true);
}

void FittingRoom::AskToClose() {
    if (!HasUnsavedChanges()) {
        Close();
        return;
    }
    const auto onAnswer = [](bool leaves) {
        if (leaves) Close();
    };
    m_question.Ask(Localization::Get("fitting_leaves"), Localization::Get("fitting_leaves_text"),
                   Localization::Get("fitting_stay"), Localization::Get("fitting_leave"), onAnswer);
}

/// Lets the player move, or prevents it.
void FittingRoom::SetCanMove(bool canMove) {
    if (m_walkControl) m_walkControl->SetPlayerMoveAndRotateState(canMove, canMove);
    if (m_teleportControl) m_teleportControl->SetEnabled(canMove);
}

/// Shows the user's saved look, to edit it. If that isn't possible, closes the window.
engine::Task<> FittingRoom::LoadLook() {
    // If the connection has been lost for good, `m_playerRecord` is null, and the user's look is unknown.
    // Don't show a different look instead, because saving it would overwrite the user's own.
    if (m_playerRecord) {
        Look look{m_playerRecord->Equipment, m_playerRecord->SurfaceEx};
        const bool woman = m_playerRecord->StaticId == AvatarDefine::AVATAR_STANDARD_FEMALE_ID;
        co_await StartDraft(woman, std::move(look));
    }

    if (m_draft) {
        m_savedLook = m_draft->ToLook();
        AddPages();
        ShowPage(m_page);
    } else {
        UI::Utils::ShowTips("fitting_closed");
        Close();
    }
}

/// Starts to edit a look: creates the draft, and its figure in the mirror. Does nothing if the body's model
/// or the tables of its controls can't be loaded.
engine::Task<> FittingRoom::StartDraft(bool woman, Look look) {
    const auto& tables = GlobalData::Instance().MainConfig;
    const auto body = co_await Wardrobe::Instance()->FetchBody(woman);
    const auto controls = tables ? tables->GetConfig<CustomizationAvatarControlData>() : nullptr;
    const auto faceNodes = tables ? tables->GetConfig<CustomizationAvatarFaceNodeData>() : nullptr;
    if (!body || !controls || !faceNodes) co_return;

    m_body = body;
    m_draft = std::make_unique<LookDraft>(*body, faceNodes->FaceNodeSet, ShapeLimits(*controls));
    m_draft->SetLook(look);
    Figure& figure = mirror->ShowBody(body);
    figure.OnDressed += {this, [this] { m_listFiller->Refresh(); }};
    OnClothesChanged();
}

/// Sends the look to the server, and closes the window when it's saved.
engine::Task<> FittingRoom::Save() {
    if (!m_draft) co_return;
    // Each login creates a new player record. The window then shows an outdated look until it has been hidden
    // and shown again, so don't save that look.
    const bool isOutdated = ServiceManager::Get<IWorldService>()->GetCurrentPlayer() != m_playerRecord;
    if (isOutdated) {
        UI::Utils::ShowTips("fitting_unsaved");
        co_return;
    }

    const engine::Ref<engine::ui::Button> button = footer->Find("Save")->GetComponent<engine::ui::Button>();
    button->SetInteractable(false);
    const double pressedAt = engine::Now();

    const Look look = m_draft->ToLook();
    // The server stores 1 for women and 0 for men.
    const int32_t gender = m_draft->gender == LookDraft::Gender::Female ? 1 : 0;
    const auto body = static_cast<uint64_t>(m_body->staticId);
    const engine::AwaitableCallback<NetworkErrorCode, MetaCore::Text> onResponse;
    NetworkManager::Instance()->ChangeRole(
        /*name=*/{}, /*hasStaticId=*/true, body, /*hasGender=*/true, gender,
        /*hasFaceModeId=*/false, /*faceModeId=*/0, /*faces=*/"", look.equipment, look.surfaceEx, onResponse);
    constexpr double TimeoutSeconds = 20;
    const auto response = co_await onResponse.WithTimeout(TimeoutSeconds);
    const bool isSaved = response && std::get<0>(*response) == NetworkErrorCode::Success;
    UI::Utils::ShowTips(isSaved ? "fitting_saved" : "fitting_unsaved");

    if (isSaved) {
        m_savedLook = look;
        // Wait a moment before closing the window. Otherwise, the second click of a double-click would press
        // a button behind it, such as "Send" in a chat.
        constexpr double SecondsAfterPress = 0.5;
        co_await engine::Seconds(pressedAt + SecondsAfterPress - engine::Now());
        // Stay open if the user has made more changes while the look was being saved.
        const bool hasNewChanges = m_draft->ToLook() != look;
        if (!hasNewChanges) {
            Close();
            co_return;
        }
    }
    button->SetInteractable(true);
}

// --- Changes of the draft

/// Resets the shape of the face or of the body, depending on the current page.
void FittingRoom::Reset() {
    if (!m_draft) return;
    const bool resetsFace = m_page == Page::Face;
    m_draft->shape.Reset(resetsFace ? BodyShape::ControlType::CONTROL_HEAD
                                    : BodyShape::ControlType::CONTROL_BODY);
    OnShapeChanged();
    m_listFiller->Refresh();  // moves the sliders back
}

/// Shows the changed clothes in the mirror, and updates the lists.
void FittingRoom::OnClothesChanged() {
    mirror->ShownFigure()->Wear(m_draft->ToLook());
    StartTask(LoadMaterials());
    m_listFiller->Refresh();
}

void FittingRoom::OnShapeChanged() {
    if (mirror->ShownFigure()->IsDressed()) mirror->ShownFigure()->SetShape(m_draft->shape.Write());
}

void FittingRoom::OnColoursChanged() {
    mirror->ShownFigure()->SetColours(m_draft->colours);
    m_listFiller->Refresh();
}

/// Finds out which materials the worn clothes have, so that their palettes can be shown.
engine::Task<> FittingRoom::LoadMaterials() {
    // Use a copy of the list, because the user can change clothes while a model is being loaded.
    std::vector<LookDraft::Item> worn;
    for (const auto& [part, item] : m_draft->WornItems()) worn.push_back(item);

    for (const LookDraft::Item& item : worn) {
        const std::string model = m_draft->ModelOf(item);
        if (!m_materials.contains(model))
            m_materials[model] = co_await Wardrobe::Instance()->FetchMaterials(model);
    }
    m_listFiller->Refresh();
}

/// Returns the materials of a worn item whose colour the user can change. Empty until the item's model has
/// been loaded.
FittingRoom::Materials FittingRoom::DyeableMaterials(const LookDraft::Item& item) const {
    const auto known = m_materials.find(m_draft->ModelOf(item));
    if (known == m_materials.end()) return {};
    // Leave out materials that the item shares with others: sleeves include some skin, hats some hair, and
    // all shoes have the same soles. The names of the item's own materials begin with "Wear_". Hair is an
    // exception, because all hairstyles share one material.
    const bool isHair = ModelEquipmentPartEnum{item.equipType} == ModelEquipmentPartEnum::头发;
    Materials materials;
    for (const std::string& material : known->second) {
        if (isHair || material.starts_with("Wear_")) materials.push_back(material);
    }
    return materials;
}

}  // namespace Hotfix
