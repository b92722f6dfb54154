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

/// Number of the part of the body that hair covers.
constexpr int32_t HairPart = 30;
/// The parts of the body that clothes cover, with the names that the web service uses for them.
constexpr struct {
    int32_t part;
    const char* name;
} Parts[] = {{HairPart, "hair"}, {102, "top"}, {103, "coat"},     {104, "bottom"},
             {106, "shoes"},     {101, "hat"}, {2003, "glasses"}, {2008, "bag"}};

/// Runs a request until it ends, and returns true. If that takes too long, cancels the request and returns
/// false.
engine::Task<bool> RunWithTimeout(engine::Task<> request) {
    constexpr double TimeoutSeconds = 20;
    engine::TaskHandle work = App::Instance()->StartTask(std::move(request));
    const bool isInTime =
        co_await engine::UntilOrTimeout(TimeoutSeconds, [&work] { return !work.Running(); });
    work.Stop();
    co_return isInTime;
}

/// Returns the nodes that generated faces consist of. Each node names the bone that it moves. Empty if the
/// list can't be loaded.
engine::Task<BodyShape::FaceNodes> FetchFaceNodes() {
    auto& nodes = NodeInfoDataManager::GetInstance();
    // This reads the list from its file.
    if (!nodes.DataObj()) co_await nodes.OrbixWebRequestReadQuorvelData();
    co_return nodes.DataObj().value_or(BodyShape::FaceNodes());
}

/// Converts a colour from the format of the web service, 0xRRGGBB.
engine::Colour ColourFromRgb(int32_t rgb) {
    const auto channel = [&](int shift) { return static_cast<float>(rgb >> shift & 0xFF) / 255; };
    return {channel(16), channel(8), channel(0), 1};
}

/// Adapts the name of a material to a gender. Materials of the body begin with "CF_" for women and with "CM_"
/// for men; all others are the same for both.
std::string MaterialForGender(std::string material, bool woman) {
    if (material.starts_with("CF_") || material.starts_with("CM_")) material[1] = woman ? 'F' : 'M';
    return material;
}

/// Converts a colour to 0xRRGGBB. Returns 0 for an item in its original colour.
int32_t ToRgb(const std::optional<engine::Colour>& colour) {
    if (!colour) return 0;
    const std::string digits = ToHex(*colour).substr(1);
    return static_cast<int32_t>(std::stoul(digits, nullptr, /*base=*/16));
}

}  // namespace

/// Shows the page on which web services generate a look from a sentence, or a face from a photo.
void FittingRoom::ShowGeneratorPage() {
    mirror->SetView(nullptr);  // shows the whole figure
    SceneObject& page = m_listFiller->Add("Ideas", *list);

    // Show the text and the choice that the user has left here.
    const engine::Ref<SceneObject> field = page.Find("Sentence/Field");
    const engine::Ref<Toggle> changesToggle = page.Find("Changes")->GetComponent<Toggle>();
    SetTextIn(*field, m_sentence);
    changesToggle->SetIsOn(m_onlyChanges);
    changesToggle->onValueChanged += {&page, [this](bool on) { m_onlyChanges = on; }};

    const auto generate = [this, field, changesToggle] {
        CommitComposition(*field);  // adds letters that the headset's keyboard still holds back
        const std::string sentence(engine::Trim(TextIn(*field)));
        if (!sentence.empty()) StartGenerator(GenerateFromSentence(sentence, changesToggle->IsOn()));
    };
    page.Find("Sentence/Make")->GetComponent<engine::ui::Button>()->onClick += {&page, generate};
    if (const auto input = field->GetComponent<engine::ui::InputField>())
        input->onSubmit += {&page, [generate](const std::string&) { generate(); }};

    AddPhotos(*page.Find("Photos"));
}

/// Adds the example photos to `row` and, on desktops, a button for the user's own photo. The examples are
/// head icons that the client contains.
void FittingRoom::AddPhotos(SceneObject& row) {
    // Choosing a photo starts the generator, so photos are never marked as chosen.
    const auto isChosen = [] { return false; };
    for (const std::string& photo : photos) {
        const auto generate = [this, photo] {
            const auto picture = MetaCore::AtlasManager::Instance()->GetHeadIconSprite(photo);
            if (picture) StartGenerator(GenerateFromPhoto(picture->CopyPixels()->EncodePng()));
        };
        m_listFiller->Add("Photo", row,
                          {.name = "Photo_" + photo,
                           .text = "",
                           .icon = MetaCore::AtlasManager::Instance()->GetHeadIconSprite(photo),
                           .isChosen = isChosen,
                           .choose = generate});
    }

    if (!App::IsPC()) return;
    m_listFiller->Add("OwnPhoto", row,
                      {.name = "OwnPhoto",
                       .text = Localization::Get("fitting_own_photo"),
                       .icon = nullptr,
                       .isChosen = isChosen,
                       .choose = [this] { ChooseFile(); }});
}

/// Runs `idea`, a task that generates a face or a look, unless another one is still running. `idea` returns a
/// message for the user, or an empty string if it fails.
void FittingRoom::StartGenerator(engine::Task<std::string> idea) {
    if (!m_idea.Running()) m_idea = StartTask(RunGenerator(std::move(idea)));
}

/// Runs `idea`, and shows the message that it returns.
engine::Task<> FittingRoom::RunGenerator(engine::Task<std::string> idea) {
    ShowMessage(Localization::Get("fitting_thinks"));
    std::string message;
    try {
        message = co_await std::move(idea);
    } catch (const std::exception& error) {
        engine::LogException("Can't generate a look", error);
    }
    ShowMessage(message.empty() ? Localization::Get("fitting_failed") : message);
}

/// Shows a message on the ideas page. Does nothing if the user has gone to another page.
void FittingRoom::ShowMessage(const std::string& text) {
    if (const auto answer = list->Find("Ideas/Answer"))
        answer->GetComponent<engine::ui::TextGraphic>()->SetText(text);
    m_listFiller->Refresh();
}

// --- Faces from photos

/// Lets the user choose a photo in the desktop's file dialog.
void FittingRoom::ChooseFile() {
    if (!FolderBrowserHelper::HasDialogs()) {
        ShowMessage(Localization::Get("fitting_no_dialog"));
        return;
    }
    // The window may have been closed before the user chooses a file.
    const auto onChosen = [self = engine::Ref<FittingRoom>(this)](const std::string& path) {
        if (self && self->ActiveAndEnabled()) self->StartGenerator(self->GenerateFromFile(path));
    };
    // IMAGEFILTER accepts "*.jpg", but not "*.jpeg".
    FolderBrowserHelper::SelectFile(onChosen, /*fileNotExistsCallback=*/nullptr, /*fileName=*/"",
                                    FolderBrowserHelper::IMAGEFILTER + ";*.jpeg");
}

/// Generates a face from a photo in a file. Returns a message for the user; empty if the web service has
/// failed.
engine::Task<std::string> FittingRoom::GenerateFromFile(std::string path) {
    // Photos are much larger than needed for a face, so shrink them before the upload. Refuse photos with a
    // side above `MaxPhotoSide`. Both sizes are in pixels.
    constexpr int MaxPhotoSide = 12000, UploadedSide = 1024;
    const auto work = engine::RunInBackground([path] {
        const auto picture =
            engine::Shrink(engine::DecodePicture(engine::files::Read(path), MaxPhotoSide), UploadedSide);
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

/// Generates a face from a photo, and gives it to the draft. Returns a message for the user; empty after a
/// failure.
engine::Task<std::string> FittingRoom::GenerateFromPhoto(std::string png) {
    const BodyShape::FaceNodes nodes = co_await FetchFaceNodes();
    auto& client = MultistyleNetworkPTA::GetInstance();
    // This sets the address to which the client sends the photo.
    NodeInfoDataManager::InitIvraUrl(Deployment::Read().accessKey);
    const bool woman = m_draft->gender == LookDraft::Gender::Female;
    auto request = client.GenerateFaceByBytes(woman ? GenderType::Female : GenderType::Male, std::move(png));
    const bool hasResponse = co_await RunWithTimeout(std::move(request));
    if (!hasResponse || client.Error) co_return "";

    const auto faces = engine::FromJson<std::vector<WebFaceData>>(engine::JsonData::Parse(*client.Result));
    if (faces.empty() || !m_draft->shape.CanApplyFace(faces.front(), nodes)) co_return "";
    m_draft->shape.ApplyFace(faces.front(), nodes);
    OnShapeChanged();
    co_return Localization::Get("fitting_photo_done");
}

// --- Looks from sentences

/// Generates a look from a sentence, and gives it to the draft. `onlyChanges` means that the sentence
/// describes changes to the current look, not a new look. Returns a message for the user; empty after a
/// failure.
engine::Task<std::string> FittingRoom::GenerateFromSentence(std::string sentence, bool onlyChanges) {
    const BodyShape::FaceNodes nodes = co_await FetchFaceNodes();
    auto& client = NetworkManager_SCI::GetInstance();
    Description before;
    if (onlyChanges) {
        // Describe the current look, not the last generated one: the user may have changed it by hand.
        before = DescribeClothes();
        const bool isFemale = m_draft->gender == LookDraft::Gender::Female;
        constexpr size_t Female = 0, Male = 1;
        client.Gender = AboutGender::GenderTag[isFemale ? Female : Male];
        client.SkeletonPoint = m_draft->shape.WriteFace(nodes);
        client.SetDescription(before);
        client.SetContent(sentence);
    } else {
        // This overload, which also takes the user's id, requests a new look instead of changes.
        client.SetContent(engine::ToText(MetaCore::NetworkManager::InitRole()->Id), sentence);
    }

    auto request = client.Request();
    const bool hasResponse = co_await RunWithTimeout(std::move(request));
    // The service has responded, but couldn't make a look from this sentence.
    if (hasResponse && client.Error == "result isn`t success.")
        co_return Localization::Get("fitting_not_understood");
    if (!hasResponse || client.Error) co_return "";

    const WebFaceData face = *client.SkeletonPoint;
    const bool hasValidGender = AboutGender::GetGender(*client.Gender) >= 0;
    if (!hasValidGender || !m_draft->shape.CanApplyFace(face, nodes)) co_return "";

    // Replace the current look by the generated one.
    const bool woman = AboutGender::IsFemale(*client.Gender);
    const bool wasWoman = m_draft->gender == LookDraft::Gender::Female;
    if (woman != wasWoman) co_await ChangeGender(woman);
    m_draft->shape.ApplyFace(face, nodes);
    co_await PutOnClothes(client.Description(), std::move(before));

    // From now on, a sentence describes changes to this look, unless the user switches that off.
    m_onlyChanges = true;
    if (const auto toggle = list->Find("Ideas/Changes")) toggle->GetComponent<Toggle>()->SetIsOn(true);
    co_return *client.Answer;
}

/// Changes the draft's gender. Keeps the chosen colours, but nothing else.
engine::Task<> FittingRoom::ChangeGender(bool woman) {
    const auto colours = std::move(m_draft->colours);
    Look defaultLook;  // empty texts stand for the default clothes and the original shape
    co_await StartDraft(woman, std::move(defaultLook));
    for (const auto& [material, colour] : colours)
        m_draft->colours[MaterialForGender(material, woman)] = colour;
}

/// Returns the worn clothes and their colours in the format of the web service.
FittingRoom::Description FittingRoom::DescribeClothes() const {
    Description clothes;
    for (const auto& [part, name] : Parts) {
        const LookDraft::Item* item = m_draft->WornItems().Find(part);
        if (!item) continue;
        // `Stamp` is the service's name for the colour.
        const auto colour = m_draft->ChosenColour(DyeableMaterials(*item));
        clothes.Set(name, {.asset_id = static_cast<int32_t>(item->StaticID),
                           .name = m_draft->ModelOf(*item),
                           .Stamp = ToRgb(colour)});
    }
    return clothes;
}

/// Puts on the clothes that a web service has chosen. `before` describes the clothes that were worn until
/// now: if an item and its colour are the same in both, all its materials keep their colours.
engine::Task<> FittingRoom::PutOnClothes(Description clothes, Description before) {
    for (const auto& [part, name] : Parts) {
        const PartData* chosen = clothes.Find(name);
        const bool isWorn = chosen && m_draft->PutOn(static_cast<uint64_t>(chosen->asset_id));
        if (!isWorn) m_draft->TakeOff(part);
    }
    // Load the models of the new clothes, to find out which of their materials can have another colour.
    co_await LoadMaterials();

    for (const auto& [part, name] : Parts) {
        const LookDraft::Item* item = m_draft->WornItems().Find(part);
        const PartData* chosen = clothes.Find(name);
        if (!item || !chosen) continue;

        // The service knows only one colour for each item. If the item and this colour stay the same, keep
        // the colours of all its materials.
        const PartData* previous = before.Find(name);
        const bool hasSameColour = previous && previous->Stamp == chosen->Stamp;
        if (hasSameColour && previous->asset_id == chosen->asset_id) continue;

        Materials dyed = DyeableMaterials(*item);
        // If the hair gets a new colour, give it to the eyebrows, too. Otherwise, they keep the colour that
        // the user has chosen for them.
        const bool isHair = part == HairPart;
        if (isHair && !hasSameColour) dyed.push_back("Brows");
        const bool hasOriginalColour = chosen->Stamp == 0;
        for (const std::string& material : dyed) {
            if (hasOriginalColour)
                m_draft->colours.erase(material);
            else
                m_draft->colours[material] = ColourFromRgb(chosen->Stamp);
        }
    }
    OnClothesChanged();
}

}  // namespace Hotfix
