#include "session/figure/Wardrobe.h"

#include <algorithm>
#include <set>

#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "client/avatar/service/IAvatarService.h"
#include "client/config/IConfigManager.h"
#include "client/config/avatar/AvatarBones.h"
#include "client/config/avatar/ControlTables.h"
#include "client/core/GlobalData.h"
#include "client/framework/ServiceManager.h"
#include "client/ui/Utils.h"
#include "engine/scene/AwaitableCallback.h"
#include "engine/scene/Background.h"

namespace Hotfix {

using engine::Asset;
using engine::Template;
using Telvo::Zuzi::QEL::Avatar::Protocol::AvatarClothingPropsManager;
using Telvo::Zuzi::QEL::Avatar::Protocol::IAvatarService;
using Telvo::Zuzi::QEL::MetaCore::GlobalData;
using namespace Telvo::Zuzi::QEL::Config::Define::Avatar;

namespace {

/// The parts on which every figure wears something: hair, top, trousers and shoes.
constexpr ModelEquipmentPartEnum RequiredParts[] = {
    ModelEquipmentPartEnum::头发, ModelEquipmentPartEnum::上衣, ModelEquipmentPartEnum::裤子,
    ModelEquipmentPartEnum::鞋子};

/// Returns whether the slot belongs to the head. The head has a mesh of its own, which users with a headset
/// don't see on their own figure.
bool IsOnHead(const std::string& slot) {
    return slot == "hair_mesh" || slot == "lower_hair_mesh" || slot == "head_mesh" || slot == "EyeOrnament";
}

/// Returns how `model` covers the part of the body called `slot`, or null if the model doesn't cover this
/// part. A model's list also contains parts that it doesn't cover: their `isChoose` is false.
const ModelEquipmentPartsSave* FindCoverage(const ModelInfoSave& model, const std::string& slot) {
    const auto coverage =
        std::ranges::find(model.partsList, "NewStandard_" + slot, &ModelEquipmentPartsSave::name);
    return coverage == model.partsList.end() || !coverage->isChoose ? nullptr : &*coverage;
}

/// Returns the material whose colour the shirt under a jacket gets: the first one that only this top has. If
/// there is none, returns "Shirt", the shirt's own material.
std::string MaterialForShirt(const std::vector<FigurePiece>& pieces) {
    for (const FigurePiece& piece : pieces) {
        for (const FigurePiece::SubMesh& subMesh : piece.subMeshes) {
            if (subMesh.material.starts_with("Wear_")) return subMesh.material;
        }
    }
    return "Shirt";
}

/// Creates the material that all figures of a gender share.
Asset<engine::Material> MakeFigureMaterial() {
    const auto material = Asset<engine::Material>::Make(engine::Shader::Find("Standard"), "Figure");
    material->EnableKeyword("_DYED");  // draws each part of the mesh in the colour of its original material
    // Write depth even while a figure fades, or the teeth and other things inside the head would be visible.
    material->SetInteger("_ZWrite", 1);
    // Replace the standard shader by the avatars' own one as soon as that has been loaded.
    const bool isUrp = !GlobalData::Instance().pipeline.empty();
    Telvo::APPFramework::ServiceManager::Get<IAvatarService>()->ChangeShader(isUrp, material);
    return material;
}

/// Turns a body's model into a template for all bodies of this gender. Removes its meshes, because each
/// figure gets its own when it's dressed. Keeps only three renderers: for the face, the head and the rest.
void PrepareBodyTemplate(const engine::SceneObject& model) {
    const Asset<engine::Material> material = MakeFigureMaterial();
    std::vector<engine::SceneObject*> unusedParts;
    model.Walk(/*withInactive=*/true, [&](engine::SceneObject& object) {
        const auto renderer = object.GetComponent<engine::SkinnedMeshRenderer>();
        if (!renderer) return;
        renderer->SetMesh(nullptr);
        renderer->SetSharedMaterials({material});
        renderer->bones.clear();
        // Enlarge the bounds for culling, because animations such as sitting or dancing move the body out of
        // the original bounds.
        renderer->SetUpdateWhenOffScreen(true);

        // Keep the parts that show the face, the head with its hair ("head_mesh"), and the whole clothed body
        // ("left_hand_mesh"). Hair and clothes are round, so allow larger errors, in pixels, when they are
        // drawn with fewer triangles at a distance.
        const std::string name = object.Name();
        if (name == "head_mesh")
            renderer->tolerance = 0.6f;
        else if (name == "left_hand_mesh")
            renderer->tolerance = 1.3f;
        else if (name != "face_mesh")
            unusedParts.push_back(&object);
    });
    for (engine::SceneObject* object : unusedParts) object->Destroy();
}

}  // namespace

engine::Task<> Wardrobe::WaitForTurn() {
    // Count the callers of each frame. When a frame has had enough of them, the others wait for the next one.
    constexpr int MaxTurnsPerFrame = 4;
    while (true) {
        const uint64_t frame = engine::Application::Get().clock.FrameCount();
        const bool isNewFrame = frame != m_turnFrame;
        if (isNewFrame) {
            m_turnFrame = frame;
            m_turnsInFrame = 0;
        }

        if (m_turnsInFrame < MaxTurnsPerFrame) {
            ++m_turnsInFrame;
            co_return;
        }
        co_await engine::NextFrame();
    }
}

// --- Models

/// Returns the meshes of a model. Also stores the values of its materials, for OriginalValuesOf().
std::shared_ptr<const Wardrobe::Pieces> Wardrobe::ReadPieces(const engine::SceneObject& model) {
    // Figures are drawn with these values, except for the colours that the user has replaced.
    model.Walk(/*withInactive=*/true, [this](engine::SceneObject& object) {
        const auto renderer = object.GetComponent<engine::Renderer>();
        if (!renderer) return;
        for (const auto& material : renderer->SharedMaterials()) {
            if (!material) continue;
            m_originalValues[material->name] = {.colour = material->ColourOrDefault("_Color"),
                                                .roughness = material->FloatOrDefault("_Roughness"),
                                                .softness = material->FloatOrDefault("_Soft")};
        }
    });
    return std::make_shared<const Pieces>(PiecesOf(model));
}

/// Returns the meshes of the model file `key`, or null if it can't be loaded.
engine::Task<std::shared_ptr<const Wardrobe::Pieces>> Wardrobe::FetchPieces(std::string key) {
    if (const auto known = m_pieces.find(key); known != m_pieces.end()) co_return known->second;
    const auto load = engine::Catalog::OfClient().LoadAsset<Template>(key);
    co_await load;
    if (!load->Result()) co_return nullptr;
    // Another task may have read the same model meanwhile.
    auto& pieces = m_pieces[key];
    if (!pieces) pieces = ReadPieces(load->Result()->Root());
    co_return pieces;
}

engine::Task<std::set<std::string>> Wardrobe::FetchMaterials(std::string id) {
    std::set<std::string> materials;
    const auto model = AvatarClothingPropsManager::Instance().FindSaveInfo(id);
    if (!model) co_return materials;
    const auto pieces = co_await FetchPieces(model->addressablePath);
    if (!pieces) co_return materials;
    for (const FigurePiece& piece : *pieces) {
        for (const FigurePiece::SubMesh& subMesh : piece.subMeshes) materials.insert(subMesh.material);
    }
    co_return materials;
}

bool Wardrobe::Body::IsWoman() const { return staticId == AvatarDefine::AVATAR_STANDARD_FEMALE_ID; }

engine::Task<std::shared_ptr<const Wardrobe::Body>> Wardrobe::FetchBody(bool woman) {
    // Other tasks may create the same body while this one waits, so check `body` again after each wait.
    std::shared_ptr<const Body>& body = m_bodies[woman];
    if (body) co_return body;
    const auto load = engine::Catalog::OfClient().LoadAsset<Template>(woman ? "Models/Avatar/Female.glb"
                                                                            : "Models/Avatar/Male.glb");
    co_await load;
    if (!load->Result() || body) co_return body;

    const Asset<Template> model = load->Result();
    Pieces skin = *ReadPieces(model->Root());
    const auto isFace = [](const FigurePiece& piece) { return piece.mesh->BlendShapeCount() > 0; };
    const auto face = std::ranges::find_if(skin, isFace);
    // Only the face has blend shapes. It gets a mesh of its own, and is no longer part of the skin.
    std::shared_ptr<const FigureMesh> faceMesh;
    if (face != skin.end()) {
        // Create the face's mesh only once: all figures of this gender share it. Their faces differ only in
        // the positions of the bones.
        const auto joining = engine::RunInBackground([face = *face] { return JoinPieces({&face}); });
        faceMesh = std::make_shared<const FigureMesh>(co_await joining);
        std::erase_if(skin, isFace);
    }
    if (body) co_return body;

    PrepareBodyTemplate(model->Root());
    const int32_t id =
        woman ? AvatarDefine::AVATAR_STANDARD_FEMALE_ID : AvatarDefine::AVATAR_STANDARD_MALE_ID;
    // The first call for a model stores its current pose as the rest pose. So make this call before anything
    // moves the bones.
    AvatarBoneIniData::GetIniBoneData(id, model->Root().Transform());
    body = std::make_shared<const Body>(Body{.model = model,
                                             .staticId = id,
                                             .skin = std::make_shared<const Pieces>(std::move(skin)),
                                             .face = faceMesh});
    co_return body;
}

// --- Outfits

bool Wardrobe::HasItemList() { return !AvatarClothingPropsManager::Instance().quickstaticIDInfoDict.Empty(); }

engine::Task<> Wardrobe::WaitForTables() {
    // Wait for the configuration, since some scenes are shown before it has been loaded.
    co_await engine::Until([] {
        const auto& tables = GlobalData::Instance().MainConfig;
        return tables && !tables->Configs().empty();
    });

    // Wait for the models of clothes. If that takes long, tell the user, but only once for all figures.
    constexpr double TimeoutSeconds = 5;
    const auto hasModels = [] { return !AvatarClothingPropsManager::Instance().saveModelDict.Empty(); };
    const bool isInTime = co_await engine::UntilOrTimeout(TimeoutSeconds, hasModels);
    if (!isInTime && !m_hasReportedDelay) {
        m_hasReportedDelay = true;
        Telvo::Zuzi::QEL::UI::Utils::ShowTips("clothes_delayed");
    }
    co_await engine::Until(hasModels);
    // Report the next delay again.
    m_hasReportedDelay = false;

    // Don't wait long for the server's list of items: without it, figures can wear the default clothes.
    co_await engine::UntilOrTimeout(TimeoutSeconds, &Wardrobe::HasItemList);
}

/// Returns the models to wear for each part of the body. If the first one for a part can't be loaded, the
/// next one is used.
Wardrobe::Choices Wardrobe::ChooseModels(const std::string& equipment, bool woman) {
    Choices choices;
    // The outfit's own items come first. Default clothes are only worn where these are missing.
    if (!equipment.empty()) AddOutfit(equipment, woman, choices);
    AddDefaultClothes(woman, choices);
    return choices;
}

/// Adds the models of an outfit to `choices`. If the outfit's text is invalid, the figure wears the default
/// clothes that ChooseModels() adds.
void Wardrobe::AddOutfit(const std::string& equipment, bool woman, Choices& choices) {
    const auto& clothes = AvatarClothingPropsManager::Instance();
    try {
        // The next call leaves out unknown items, and also reports them here. That isn't needed.
        bool hasUnknownItems = false;
        const auto outfit = clothes.NewCompressString2ItemDict(
            equipment, hasUnknownItems, woman ? AvatarGender::Female : AvatarGender::Male);
        // The first model for a part is worn, so add the outfit's items before the base items underneath.
        for (const auto* dict : {&outfit.itemDict, &outfit.baseDict}) {
            for (const auto& [part, item] : *dict) AddChoice(clothes.FindSaveInfo(item.info.id), choices);
        }
    } catch (const std::exception& error) {
        engine::LogWarning("Can't read an outfit, so parts of it are replaced by standard clothes: {0}",
                           error.what());
    }
}

/// Adds the models of the default clothes to `choices`.
void Wardrobe::AddDefaultClothes(bool woman, Choices& choices) {
    const auto& tables = GlobalData::Instance().MainConfig;
    const auto defaults = tables ? tables->GetConfig<CustomizationAvatarInitEquipData>() : nullptr;
    if (!defaults) return;
    // The table has set 1 for women and set 0 for men.
    for (const auto& [part, item] : defaults->StandardEquipData[woman]) {
        const auto model = AvatarClothingPropsManager::Instance().FindSaveInfo(item->equip_path);
        if (!model) continue;
        // Leave out clothes for parts of the body that may stay uncovered.
        const ModelEquipmentPartEnum coveredPart{model->equipPart};
        const bool isRequired = std::ranges::find(RequiredParts, coveredPart) != std::end(RequiredParts);
        if (isRequired) AddChoice(model, choices);
    }
}

/// Adds a model to those for its part of the body. Does nothing if `model` is null.
void Wardrobe::AddChoice(const std::shared_ptr<const ModelInfo>& model, Choices& choices) {
    if (!model) return;
    // Read the part of the body from the model, not from the outfit's text: the text may come from another
    // player, and may be wrong.
    auto& models = choices[model->equipPart];
    // Models after the first one are only used if those before them can't be loaded.
    constexpr size_t MaxModels = 3;
    if (models.size() < MaxModels) models.push_back(model);
}

/// Joins the meshes of worn items with the skin that they leave uncovered: those on the head if `onHead` is
/// true, otherwise all others.
JoinedMesh Wardrobe::JoinOutfit(const std::vector<Worn>& worn, const Pieces& skin, bool onHead) {
    std::vector<const FigurePiece*> pieces;

    // Add the skin that no item covers.
    for (const FigurePiece& piece : skin) {
        if (IsOnHead(piece.slot) != onHead) continue;
        const auto covers = [&](const Worn& item) { return FindCoverage(*item.info, piece.slot) != nullptr; };
        if (std::ranges::none_of(worn, covers)) pieces.push_back(&piece);
    }

    // Add the items. If several cover the same part of the body, those with a low priority are hidden there.
    for (const Worn& item : worn) {
        for (const FigurePiece& piece : *item.pieces) {
            if (IsOnHead(piece.slot) != onHead) continue;
            const auto* coverage = FindCoverage(*item.info, piece.slot);
            const bool hasLowPriority = coverage && coverage->lowPriority;
            const auto hides = [&](const Worn& other) {
                const auto* otherCoverage = FindCoverage(*other.info, piece.slot);
                return otherCoverage && !otherCoverage->lowPriority;
            };
            const bool isHidden = hasLowPriority && std::ranges::any_of(worn, hides);
            if (!isHidden) pieces.push_back(&piece);
        }
    }
    JoinedMesh joined = JoinPieces(pieces);

    // Models of jackets include the front of a shirt. Give it the colour of the top below the jacket.
    for (const Worn& item : worn) {
        const bool isTop = ModelEquipmentPartEnum{item.info->equipPart} == ModelEquipmentPartEnum::上衣;
        if (isTop) std::ranges::replace(joined.materials, "Shirt", MaterialForShirt(*item.pieces));
    }
    return joined;
}

/// Starts to load the first model for each part of the body, unless it was read before. Keep the result until
/// the models have been read, because models that nobody uses are freed.
Wardrobe::Loads Wardrobe::StartLoading(const Choices& choices) const {
    Loads loads;
    for (const auto& [part, models] : choices) {
        const std::string& file = models.front()->addressablePath;
        if (!m_pieces.contains(file)) loads.push_back(engine::Catalog::OfClient().LoadAsset<Template>(file));
    }
    return loads;
}

/// Forgets outfits that nobody wears any more.
void Wardrobe::ForgetUnusedOutfits() {
    const auto isExpired = [](const auto& entry) { return entry.second.expired(); };
    std::erase_if(m_outfits, isExpired);
    std::erase_if(m_outfitsInWork, isExpired);
}

engine::Task<std::shared_ptr<const Wardrobe::OutfitMeshes>> Wardrobe::FetchOutfit(std::string equipment,
                                                                                  bool woman) {
    const auto body = co_await FetchBody(woman);
    if (!body) co_return nullptr;
    const Choices choices = ChooseModels(equipment, woman);

    // Start to load all models at once. The next loop only waits for them.
    const Loads loads = StartLoading(choices);

    // Wear the first model for each part of the body that can be loaded. Outfits of the same models share
    // their meshes, so the name consists of the models' ids.
    std::vector<Worn> worn;
    std::string name = woman ? "f" : "m";
    for (const auto& [part, models] : choices) {
        for (const auto& model : models) {
            const auto pieces = co_await FetchPieces(model->addressablePath);
            if (!pieces) continue;
            worn.push_back({.info = model, .pieces = pieces});
            name += " " + model->id;
            break;
        }
    }

    // If several figures need the same outfit at once, only the first one makes it, and the others wait.
    while (!m_outfitsInWork[name].expired()) co_await engine::NextFrame();
    if (auto known = m_outfits[name].lock()) co_return known;
    // Mark the outfit as being made. The mark expires with this variable, even if the task is stopped.
    const auto workMark = std::make_shared<char>();
    m_outfitsInWork[name] = workMark;

    ForgetUnusedOutfits();

    const auto joining = engine::RunInBackground([worn, skin = body->skin] {
        return std::pair(JoinOutfit(worn, *skin, /*onHead=*/true), JoinOutfit(worn, *skin, /*onHead=*/false));
    });
    auto [headMesh, bodyMesh] = co_await joining;
    const auto outfit = std::make_shared<const OutfitMeshes>(
        OutfitMeshes{.head = FigureMesh(std::move(headMesh)), .body = FigureMesh(std::move(bodyMesh))});
    m_outfits[name] = outfit;
    co_return outfit;
}

}  // namespace Hotfix
