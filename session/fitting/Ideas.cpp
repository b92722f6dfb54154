#include "client/avatar/clients/AboutGender.h"
#include "client/avatar/clients/PhotoClients.h"
#include "client/avatar/face/NodeInfoDataManager.h"
#include "client/backend/Deployment.h"
#include "client/core/Localization.h"
#include "client/core/assets/AtlasManager.h"
#include "client/core/session/NetworkManager.h"
#include "client/core/session/NetworkManager_SCI.h"
#include "client/facade/desktop/FolderBrowserHelper.h"
#include "client/framework/App.h"
#include "client/ui/Utils.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/JsonMapping.h"
#include "engine/device/Files.h"
#include "engine/render/Pixels.h"
#include "engine/scene/AwaitableCallback.h"
#include "engine/scene/Background.h"
#include "engine/ui/widgets/Toggle.h"
#include "session/TextField.h"
#include "session/fitting/FittingRoom.h"

// The ideas page of the fitting room. Web services generate a face from a photo, or a whole look from a
// sentence. If a service fails or its response is unusable, the look doesn't change.

namespace Hotfix {

using engine::SceneObject;
using engine::ui::Toggle;
using LOM::Ivra::GenderType;
using LOM::Ivra::MultistyleNetworkPTA;
using LOM::Ivra::NodeInfoDataManager;
using LOM::Ivra::WebFaceData;
using LOM::Moxel::AboutGender;
using LOM::Moxel::PartData;
using namespace Telvo::Zuzi::QEL;
using MetaCore::Localization;
using MetaCore::NetworkManager_SCI;
using Telvo::APPFramework::Utility::App;

namespace {

/// The parts of the body that clothes cover, with the names that the web service uses for them.
constexpr struct {
    int32_t part;
    const char* name;
} Parts[] = {{30, "hair"},   {102, "top"}, {103, "coat"},     {104, "bottom"},
             {106, "shoes"}, {101, "hat"}, {2003, "glasses"}, {2008, "bag"}};

/// Runs a request. If that takes too long, cancels the request and returns false.
engine::Task<bool> RunWithTimeout(engine::Task<> request) {
    constexpr double Patience = 20;
    engine::TaskHandle work = App::Instance()->StartTask(std::move(request));
    const bool ended = co_await engine::UntilOrTimeout(Patience, [&work] { return !work.Running(); });
    work.Stop();
    co_return ended;
}

/// Returns the nodes that generated faces consist of. Each node names the bone that it moves. Empty if the
/// list can't be loaded.
engine::Task<BodyShape::FaceNodes> FetchFaceNodes() {
    auto& nodes = NodeInfoDataManager::GetInstance();
    if (!nodes.DataObj()) co_await nodes.OrbixWebRequestReadQuorvelData();
    co_return nodes.DataObj().value_or(BodyShape::FaceNodes());
}

engine::Colour ColourFromRgb(int32_t stamp) {
    const auto part = [&](int shift) { return static_cast<float>(stamp >> shift & 0xFF) / 255; };
    return {part(16), part(8), part(0), 1};
}

/// Adapts the name of a material to a gender. Materials of the body begin with "CF_" for women and with "CM_"
/// for men; all others are the same for both.
std::string MaterialForGender(std::string material, bool woman) {
    if (material.starts_with("CF_") || material.starts_with("CM_")) material[1] = woman ? 'F' : 'M';
    return material;
}

int32_t ToRgb(const std::optional<engine::Colour>& colour) {
    return colour ? static_cast<int32_t>(std::stoul(ToHex(*colour).substr(1), nullptr, 16)) : 0;
}

}  // namespace

void FittingRoom::ShowGeneratorPage() {
    mirror->SetView(nullptr);
    SceneObject& ideas = m_listFiller->Add("Ideas", *list);
    const engine::Ref<SceneObject> field = ideas.Find("Sentence/Field");
    const engine::Ref<Toggle> changes = ideas.Find("Changes")->GetComponent<Toggle>();
    SetTextIn(*field, m_sentence);
    changes->SetIsOn(m_onlyChanges);
    changes->onValueChanged += {&ideas, [this](bool on) { m_onlyChanges = on; }};
    const auto make = [this, field, changes] {
        CommitComposition(*field);
        const std::string sentence(engine::Trim(TextIn(*field)));
        if (!sentence.empty()) StartGenerator(GenerateFromSentence(sentence, changes->IsOn()));
    };
    ideas.Find("Sentence/Make")->GetComponent<engine::ui::Button>()->onClick += {&ideas, make};
    if (const auto line = field->GetComponent<engine::ui::InputField>())
        line->onSubmit += {&ideas, [make](const std::string&) { make(); }};
    SceneObject& row = *ideas.Find("Photos");
    for (const std::string& photo : photos) {
        m_listFiller->Add("Photo", row,
                          {"Photo_" + photo, "", MetaCore::AtlasManager::Instance()->GetHeadIconSprite(photo),
                           [] { return false; },
                           [this, photo] {
                               const auto picture =
                                   MetaCore::AtlasManager::Instance()->GetHeadIconSprite(photo);
                               if (picture)
                                   StartGenerator(GenerateFromPhoto(picture->CopyPixels()->EncodePng()));
                           }});
    }
    if (App::IsPC())
        m_listFiller->Add("OwnPhoto", row,
                          {"OwnPhoto", Localization::Get("fitting_own_photo"), nullptr, [] { return false; },
                           [this] { ChooseFile(); }});
}

void FittingRoom::StartGenerator(engine::Task<std::string> idea) {
    if (!m_idea.Running()) m_idea = StartTask(RunGenerator(std::move(idea)));
}

engine::Task<> FittingRoom::RunGenerator(engine::Task<std::string> idea) {
    ShowMessage(Localization::Get("fitting_thinks"));
    std::string answer;
    try {
        answer = co_await std::move(idea);
    } catch (const std::exception& error) {
        engine::LogException("Can't generate a look", error);
    }
    ShowMessage(answer.empty() ? Localization::Get("fitting_failed") : answer);
}

void FittingRoom::ShowMessage(const std::string& text) {
    if (const auto answer = list->Find("Ideas/Answer"))
        answer->GetComponent<engine::ui::TextGraphic>()->SetText(text);
    m_listFiller->Refresh();
}

// --- Faces from photos

void FittingRoom::ChooseFile() {
    if (!FolderBrowserHelper::HasDialogs()) return ShowMessage(Localization::Get("fitting_no_dialog"));
    const engine::Ref<FittingRoom> self = this;
    const auto take = [self](const std::string& path) {
        if (self && self->ActiveAndEnabled()) self->StartGenerator(self->GenerateFromFile(path));
    };
    FolderBrowserHelper::SelectFile(take, nullptr, "", FolderBrowserHelper::IMAGEFILTER + ";*.jpeg");
}

engine::Task<std::string> FittingRoom::GenerateFromFile(std::string path) {
    // Photos are much larger than needed for a face, so shrink them before the upload.
    constexpr int LongestSide = 12000, EnoughSide = 1024;
    const auto work = engine::RunInBackground([path] {
        const auto picture =
            engine::Shrink(engine::DecodePicture(engine::files::Read(path), LongestSide), EnoughSide);
        return engine::EncodePngPicture(picture.width, picture.height, picture.pixels.data());
    });
    std::string png;
    try {
        png = co_await work;
    } catch (const std::exception& error) {
        engine::LogException("Can't use the chosen photo", error);
        co_return Localization::Get("fitting_no_picture");
    }
    co_return co_await GenerateFromPhoto(std::move(png));
}

engine::Task<std::string> FittingRoom::GenerateFromPhoto(std::string png) {
    const BodyShape::FaceNodes nodes = co_await FetchFaceNodes();
    auto& client = MultistyleNetworkPTA::GetInstance();
    NodeInfoDataManager::InitIvraUrl(Deployment::Read().accessKey);
    const bool woman = m_draft->gender == LookDraft::Gender::Female;
    auto request = client.GenerateFaceByBytes(woman ? GenderType::Female : GenderType::Male, std::move(png));
    const bool answered = co_await RunWithTimeout(std::move(request));
    if (!answered || client.Error) co_return "";
    const auto faces = engine::FromJson<std::vector<WebFaceData>>(engine::JsonData::Parse(*client.Result));
    if (faces.empty() || !m_draft->shape.CanApplyFace(faces.front(), nodes)) co_return "";
    m_draft->shape.ApplyFace(faces.front(), nodes);
    OnShapeChanged();
    co_return Localization::Get("fitting_photo_done");
}

// --- Looks from sentences

engine::Task<std::string> FittingRoom::GenerateFromSentence(std::string sentence, bool changes) {
    const BodyShape::FaceNodes nodes = co_await FetchFaceNodes();
    auto& client = NetworkManager_SCI::GetInstance();
    Description before;
    if (changes) {
        // Describe the current look, not the last generated one: the user may have changed it by hand.
        before = DescribeClothes();
        client.Gender = AboutGender::GenderTag[m_draft->gender == LookDraft::Gender::Female ? 0 : 1];
        client.SkeletonPoint = m_draft->shape.WriteFace(nodes);
        client.SetDescription(before);
        client.SetContent(sentence);
    } else {
        client.SetContent(engine::ToText(MetaCore::NetworkManager::InitRole()->Id), sentence);
    }
    auto request = client.Request();
    const bool answered = co_await RunWithTimeout(std::move(request));
    // The service has responded, but couldn't make a look from this sentence.
    if (answered && client.Error == "result isn`t success.")
        co_return Localization::Get("fitting_not_understood");
    if (!answered || client.Error) co_return "";
    const WebFaceData face = *client.SkeletonPoint;
    const int32_t gender = AboutGender::GetGender(*client.Gender);
    if (gender < 0 || !m_draft->shape.CanApplyFace(face, nodes)) co_return "";

    const bool woman = gender == 0;
    if (woman != (m_draft->gender == LookDraft::Gender::Female)) {
        const auto colours = std::move(m_draft->colours);
        Look first;
        co_await StartDraft(woman, std::move(first));
        for (const auto& [material, colour] : colours)
            m_draft->colours[MaterialForGender(material, woman)] = colour;
    }
    m_draft->shape.ApplyFace(face, nodes);
    co_await PutOnClothes(client.Description(), std::move(before));
    m_onlyChanges = true;
    if (const auto toggle = list->Find("Ideas/Changes")) toggle->GetComponent<Toggle>()->SetIsOn(true);
    co_return *client.Answer;
}

FittingRoom::Description FittingRoom::DescribeClothes() const {
    Description clothes;
    for (const auto& [part, name] : Parts) {
        const LookDraft::Item* item = m_draft->WornItems().Find(part);
        if (!item) continue;
        clothes.Set(name, {static_cast<int32_t>(item->StaticID), m_draft->ModelOf(*item),
                           ToRgb(m_draft->ChosenColour(DyeableMaterials(*item)))});
    }
    return clothes;
}

engine::Task<> FittingRoom::PutOnClothes(Description clothes, Description before) {
    for (const auto& [part, name] : Parts) {
        const PartData* chosen = clothes.Find(name);
        if (!chosen || !m_draft->PutOn(static_cast<uint64_t>(chosen->asset_id))) m_draft->TakeOff(part);
    }
    // Load the models of the new clothes, to find out which of their materials can have another colour.
    co_await LoadMaterials();
    for (const auto& [part, name] : Parts) {
        const LookDraft::Item* item = m_draft->WornItems().Find(part);
        const PartData *chosen = clothes.Find(name), *was = before.Find(name);
        if (!item || !chosen) continue;
        const bool keepsColour = was && was->Stamp == chosen->Stamp;
        // The service knows only one colour for each item. If the item and this colour stay the same, keep
        // the colours of all its materials.
        if (keepsColour && was->asset_id == chosen->asset_id) continue;
        Materials dyed = DyeableMaterials(*item);
        // If the hair gets a new colour, give it to the eyebrows, too. Otherwise, they keep the colour that
        // the user has chosen for them.
        if (part == Parts[0].part && !keepsColour) dyed.push_back("Brows");
        for (const std::string& material : dyed) {
            if (chosen->Stamp == 0)
                m_draft->colours.erase(material);
            else
                m_draft->colours[material] = ColourFromRgb(chosen->Stamp);
        }
    }
    OnClothesChanged();
}

}  // namespace Hotfix
