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
#include "engine/scene/Answer.h"
#include "engine/scene/Background.h"
#include "engine/ui/widgets/Toggle.h"
#include "session/TextField.h"
#include "session/fitting/FittingRoom.h"

// Whole people from a photo or a sentence. What the generators don't answer well changes nothing.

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

/// What the generator calls the parts that clothes are worn on.
constexpr struct {
    int32_t part;
    const char* name;
} Parts[] = {{30, "hair"},   {102, "top"}, {103, "coat"},     {104, "bottom"},
             {106, "shoes"}, {101, "hat"}, {2003, "glasses"}, {2008, "bag"}};

/// False when it takes longer than anybody waits.
engine::Task<bool> Ends(engine::Task<> request) {
    constexpr double Patience = 20;
    engine::TaskHandle work = App::Instance()->StartTask(std::move(request));
    const bool ended = co_await engine::Within(Patience, [&work] { return !work.Running(); });
    work.Stop();
    co_return ended;
}

/// Empty when the table isn't there: then no face can be taken.
engine::Task<Mould::FaceNodes> FetchNodes() {
    auto& nodes = NodeInfoDataManager::GetInstance();
    if (!nodes.DataObj()) co_await nodes.OrbixWebRequestReadQuorvelData();
    co_return nodes.DataObj().value_or(Mould::FaceNodes());
}

engine::Colour ColourOf(int32_t stamp) {
    const auto part = [&](int shift) { return static_cast<float>(stamp >> shift & 0xFF) / 255; };
    return {part(16), part(8), part(0), 1};
}

/// Bodies have materials of their own, which begin with "CF_" and "CM_".
std::string ForGender(std::string material, bool woman) {
    if (material.starts_with("CF_") || material.starts_with("CM_")) material[1] = woman ? 'F' : 'M';
    return material;
}

int32_t StampOf(const std::optional<engine::Colour>& colour) {
    return colour ? static_cast<int32_t>(std::stoul(ToHex(*colour).substr(1), nullptr, 16)) : 0;
}

}  // namespace

void FittingRoom::ShowIdeas() {
    mirror->LookAt(nullptr);
    SceneObject& ideas = m_shelf->Add("Ideas", *list);
    const engine::Ref<SceneObject> field = ideas.Find("Sentence/Field");
    const engine::Ref<Toggle> changes = ideas.Find("Changes")->GetComponent<Toggle>();
    SetTextIn(*field, m_sentence);
    changes->SetIsOn(m_onlyChanges);
    changes->onValueChanged += {&ideas, [this](bool on) { m_onlyChanges = on; }};
    const auto make = [this, field, changes] {
        FinishWord(*field);
        const std::string sentence(engine::Trim(TextIn(*field)));
        if (!sentence.empty()) Ask(MakeOfSentence(sentence, changes->IsOn()));
    };
    ideas.Find("Sentence/Make")->GetComponent<engine::ui::Button>()->onClick += {&ideas, make};
    if (const auto line = field->GetComponent<engine::ui::InputField>())
        line->onSubmit += {&ideas, [make](const std::string&) { make(); }};
    SceneObject& row = *ideas.Find("Photos");
    for (const std::string& photo : photos) {
        m_shelf->Add("Photo", row,
                     {"Photo_" + photo, "", MetaCore::AtlasManager::Instance()->GetHeadIconSprite(photo),
                      [] { return false; },
                      [this, photo] {
                          const auto picture = MetaCore::AtlasManager::Instance()->GetHeadIconSprite(photo);
                          if (picture) Ask(MakeOfPhoto(picture->CopyPixels()->EncodePng()));
                      }});
    }
    if (App::IsPC())
        m_shelf->Add("OwnPhoto", row,
                     {"OwnPhoto", Localization::Get("fitting_own_photo"), nullptr, [] { return false; },
                      [this] { ChooseFile(); }});
}

void FittingRoom::Ask(engine::Task<std::string> idea) {
    if (!m_idea.Running()) m_idea = StartTask(Think(std::move(idea)));
}

engine::Task<> FittingRoom::Think(engine::Task<std::string> idea) {
    Answer(Localization::Get("fitting_thinks"));
    std::string answer;
    try {
        answer = co_await std::move(idea);
    } catch (const std::exception& error) {
        engine::LogException("A generated person", error);
    }
    Answer(answer.empty() ? Localization::Get("fitting_failed") : answer);
}

void FittingRoom::Answer(const std::string& text) {
    if (const auto answer = list->Find("Ideas/Answer"))
        answer->GetComponent<engine::ui::TextGraphic>()->SetText(text);
    m_shelf->Refresh();
}

// --- A photo

void FittingRoom::ChooseFile() {
    if (!FolderBrowserHelper::HasDialogs()) return Answer(Localization::Get("fitting_no_dialog"));
    const engine::Ref<FittingRoom> self = this;
    const auto take = [self](const std::string& path) {
        if (self && self->ActiveAndEnabled()) self->Ask(self->MakeOfFile(path));
    };
    FolderBrowserHelper::SelectFile(take, nullptr, "", FolderBrowserHelper::IMAGEFILTER + ";*.jpeg");
}

engine::Task<std::string> FittingRoom::MakeOfFile(std::string path) {
    // Cameras make pictures that are far larger than a face needs.
    constexpr int LongestSide = 12000, EnoughSide = 1024;
    const auto work = engine::Background([path] {
        const auto picture =
            engine::Shrink(engine::DecodePicture(engine::files::Read(path), LongestSide), EnoughSide);
        return engine::EncodePngPicture(picture.width, picture.height, picture.pixels.data());
    });
    std::string png;
    try {
        png = co_await work;
    } catch (const std::exception& error) {
        engine::LogException("A chosen photo", error);
        co_return Localization::Get("fitting_no_picture");
    }
    co_return co_await MakeOfPhoto(std::move(png));
}

engine::Task<std::string> FittingRoom::MakeOfPhoto(std::string png) {
    const Mould::FaceNodes nodes = co_await FetchNodes();
    auto& client = MultistyleNetworkPTA::GetInstance();
    NodeInfoDataManager::InitIvraUrl(Deployment::Read().accessKey);
    const bool woman = m_draft->gender == Draft::Gender::Female;
    auto request = client.GenerateFaceByBytes(woman ? GenderType::Female : GenderType::Male, std::move(png));
    const bool answered = co_await Ends(std::move(request));
    if (!answered || client.Error) co_return "";
    const auto faces = engine::FromJson<std::vector<WebFaceData>>(engine::JsonData::Parse(*client.Result));
    if (faces.empty() || !m_draft->shape.Knows(faces.front(), nodes)) co_return "";
    m_draft->shape.TakeFace(faces.front(), nodes);
    ShapeChanged();
    co_return Localization::Get("fitting_photo_done");
}

// --- A sentence

engine::Task<std::string> FittingRoom::MakeOfSentence(std::string sentence, bool changes) {
    const Mould::FaceNodes nodes = co_await FetchNodes();
    auto& client = NetworkManager_SCI::GetInstance();
    Description before;
    if (changes) {
        // What was chosen by hand since then counts too.
        before = DescribeClothes();
        client.Gender = AboutGender::GenderTag[m_draft->gender == Draft::Gender::Female ? 0 : 1];
        client.SkeletonPoint = m_draft->shape.WriteFace(nodes);
        client.SetDescription(before);
        client.SetContent(sentence);
    } else {
        client.SetContent(engine::ToText(MetaCore::NetworkManager::InitRole()->Id), sentence);
    }
    auto request = client.Request();
    const bool answered = co_await Ends(std::move(request));
    // The service has answered, but with nobody.
    if (answered && client.Error == "result isn`t success.")
        co_return Localization::Get("fitting_not_understood");
    if (!answered || client.Error) co_return "";
    const WebFaceData face = *client.SkeletonPoint;
    const int32_t gender = AboutGender::GetGender(*client.Gender);
    if (gender < 0 || !m_draft->shape.Knows(face, nodes)) co_return "";

    const bool woman = gender == 0;
    if (woman != (m_draft->gender == Draft::Gender::Female)) {
        const auto colours = std::move(m_draft->colours);
        Look first;
        co_await Embody(woman, std::move(first));
        for (const auto& [material, colour] : colours) m_draft->colours[ForGender(material, woman)] = colour;
    }
    m_draft->shape.TakeFace(face, nodes);
    co_await TakeClothes(client.Description(), std::move(before));
    m_onlyChanges = true;
    if (const auto toggle = list->Find("Ideas/Changes")) toggle->GetComponent<Toggle>()->SetIsOn(true);
    co_return *client.Answer;
}

FittingRoom::Description FittingRoom::DescribeClothes() const {
    Description clothes;
    for (const auto& [part, name] : Parts) {
        const Draft::Item* item = m_draft->Worn().Find(part);
        if (!item) continue;
        clothes.Set(name, {static_cast<int32_t>(item->StaticID), m_draft->ModelOf(*item),
                           StampOf(m_draft->ColourOn(Dyeable(*item)))});
    }
    return clothes;
}

engine::Task<> FittingRoom::TakeClothes(Description clothes, Description before) {
    for (const auto& [part, name] : Parts) {
        const PartData* chosen = clothes.Find(name);
        if (!chosen || !m_draft->PutOn(static_cast<uint64_t>(chosen->asset_id))) m_draft->TakeOff(part);
    }
    // What can be dyed is known only now.
    co_await LearnMaterials();
    for (const auto& [part, name] : Parts) {
        const Draft::Item* item = m_draft->Worn().Find(part);
        const PartData *chosen = clothes.Find(name), *was = before.Find(name);
        if (!item || !chosen) continue;
        const bool keepsColour = was && was->Stamp == chosen->Stamp;
        // The service knows one colour of each thing. What stays may have several.
        if (keepsColour && was->asset_id == chosen->asset_id) continue;
        Materials dyed = Dyeable(*item);
        // Whoever has chosen other brows keeps them for as long as the hair has its colour.
        if (part == Parts[0].part && !keepsColour) dyed.push_back("Brows");
        for (const std::string& material : dyed) {
            if (chosen->Stamp == 0)
                m_draft->colours.erase(material);
            else
                m_draft->colours[material] = ColourOf(chosen->Stamp);
        }
    }
    ClothesChanged();
}

}  // namespace Hotfix
