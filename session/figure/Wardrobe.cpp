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
constexpr ModelEquipmentPartEnum Needed[] = {ModelEquipmentPartEnum::头发, ModelEquipmentPartEnum::上衣,
                                             ModelEquipmentPartEnum::裤子, ModelEquipmentPartEnum::鞋子};

/// Returns whether the slot belongs to the head. The head has a mesh of its own, which users with a headset
/// don't see on their own figure.
bool IsOnHead(const std::string& slot) {
    return slot == "hair_mesh" || slot == "lower_hair_mesh" || slot == "head_mesh" || slot == "EyeOrnament";
}

/// Returns the entry with which `model` covers the part of the body called `slot`, or null if the model
/// doesn't cover this part.
const ModelEquipmentPartsSave* FindSlot(const ModelInfoSave& model, const std::string& slot) {
    const auto claim =
        std::ranges::find(model.partsList, "NewStandard_" + slot, &ModelEquipmentPartsSave::name);
    return claim == model.partsList.end() || !claim->isChoose ? nullptr : &*claim;
}

/// Returns the item's first material that isn't shared with other items, or "Shirt" if there is none.
std::string DyeableMaterial(const std::vector<FigurePiece>& pieces) {
    for (const FigurePiece& piece : pieces) {
        for (const FigurePiece::Area& area : piece.areas) {
            if (area.material.starts_with("Wear_")) return area.material;
        }
    }
    return "Shirt";
}

}  // namespace

engine::Task<> Wardrobe::WaitForTurn() {
    constexpr int MostInAFrame = 4;
    while (true) {
        const uint64_t frame = engine::Application::Get().clock.FrameCount();
        if (std::exchange(m_frame, frame) != frame) m_turns = 0;
        if (m_turns++ < MostInAFrame) co_return;
        co_await engine::NextFrame();
    }
}

// --- Models

std::shared_ptr<const Wardrobe::Pieces> Wardrobe::ReadPieces(const engine::SceneObject& model) {
    model.Walk(true, [this](engine::SceneObject& object) {
        const auto renderer = object.GetComponent<engine::Renderer>();
        if (!renderer) return;
        for (const auto& material : renderer->SharedMaterials()) {
            if (material)
                m_dyes[material->name] = {material->ColourOrDefault("_Color"),
                                          material->FloatOrDefault("_Roughness"),
                                          material->FloatOrDefault("_Soft")};
        }
    });
    return std::make_shared<const Pieces>(PiecesOf(model));
}

engine::Task<std::shared_ptr<const Wardrobe::Pieces>> Wardrobe::FetchPieces(std::string key) {
    if (const auto known = m_pieces.find(key); known != m_pieces.end()) co_return known->second;
    const auto load = engine::Catalog::OfClient().LoadAsset<Template>(key);
    co_await load;
    if (!load->Result()) co_return nullptr;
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
        for (const FigurePiece::Area& area : piece.areas) materials.insert(area.material);
    }
    co_return materials;
}

bool Wardrobe::Body::IsWoman() const { return staticId == AvatarDefine::AVATAR_STANDARD_FEMALE_ID; }

engine::Task<std::shared_ptr<const Wardrobe::Body>> Wardrobe::FetchBody(bool woman) {
    if (m_bodies[woman]) co_return m_bodies[woman];
    const auto load = engine::Catalog::OfClient().LoadAsset<Template>(woman ? "Models/Avatar/Female.glb"
                                                                            : "Models/Avatar/Male.glb");
    co_await load;
    if (!load->Result() || m_bodies[woman]) co_return m_bodies[woman];

    const Asset<Template> model = load->Result();
    Pieces skin = *ReadPieces(model->Root());
    const auto isFace = [](const FigurePiece& piece) { return piece.mesh->BlendShapeCount() > 0; };
    const auto face = std::ranges::find_if(skin, isFace);
    std::shared_ptr<const FigureMesh> figureMesh;
    if (face != skin.end()) {
        // Create the face's mesh only once: all figures of this gender share it. Their faces differ only in
        // the positions of the bones.
        const auto joining = engine::RunInBackground([face = *face] { return JoinPieces({&face}); });
        figureMesh = std::make_shared<const FigureMesh>(co_await joining);
        std::erase_if(skin, isFace);
    }
    if (m_bodies[woman]) co_return m_bodies[woman];
    // Turn the model into a template for all bodies of this gender. Remove its meshes, because each figure
    // gets its own when it's dressed. Keep only three renderers: for the face, the head and the rest.
    const auto material = Asset<engine::Material>::Make(engine::Shader::Find("Standard"), "Figure");
    material->EnableKeyword("_DYED");
    // Write depth even while a figure fades, or the teeth and other things inside the head would be visible.
    material->SetInteger("_ZWrite", 1);
    Telvo::APPFramework::ServiceManager::Get<IAvatarService>()->ChangeShader(
        !GlobalData::Instance().pipeline.empty(), material);
    std::vector<engine::SceneObject*> spare;
    model->Root().Walk(true, [&](engine::SceneObject& object) {
        const auto renderer = object.GetComponent<engine::SkinnedMeshRenderer>();
        if (!renderer) return;
        renderer->SetMesh(nullptr);
        renderer->SetSharedMaterials({material});
        renderer->bones.clear();
        // Enlarge the bounds for culling, because animations such as sitting or dancing move the body out of
        // the original bounds.
        renderer->SetUpdateWhenOffScreen(true);
        const std::string name = object.Name();
        // Allow larger errors, in pixels, when the head with its hair ("head_mesh") and the clothed body
        // ("left_hand_mesh") are drawn with fewer triangles at a distance. Hair and clothes are round, so
        // such errors aren't visible.
        if (name == "head_mesh") renderer->tolerance = 0.6f;
        if (name == "left_hand_mesh") renderer->tolerance = 1.3f;
        if (name != "face_mesh" && name != "head_mesh" && name != "left_hand_mesh") spare.push_back(&object);
    });
    for (engine::SceneObject* object : spare) object->Destroy();
    const int32_t id =
        woman ? AvatarDefine::AVATAR_STANDARD_FEMALE_ID : AvatarDefine::AVATAR_STANDARD_MALE_ID;
    // The first call for a model stores its current pose as the rest pose. So make this call before anything
    // moves the bones.
    AvatarBoneIniData::GetIniBoneData(id, model->Root().Transform());
    m_bodies[woman] = std::make_shared<const Body>(
        Body{model, id, std::make_shared<const Pieces>(std::move(skin)), figureMesh});
    co_return m_bodies[woman];
}

// --- Outfits

bool Wardrobe::HasItemList() { return !AvatarClothingPropsManager::Instance().quickstaticIDInfoDict.Empty(); }

engine::Task<> Wardrobe::WaitForTables() {
    // Wait for the configuration, since some scenes are shown before it has been loaded.
    co_await engine::Until([] {
        const auto& tables = GlobalData::Instance().MainConfig;
        return tables && !tables->Configs().empty();
    });
    constexpr double Patience = 5;
    const auto hasModels = [] { return !AvatarClothingPropsManager::Instance().saveModelDict.Empty(); };
    if (!co_await engine::UntilOrTimeout(Patience, hasModels) && !std::exchange(m_toldOfDelay, true))
        Telvo::Zuzi::QEL::UI::Utils::ShowTips("clothes_delayed");
    co_await engine::Until(hasModels);
    m_toldOfDelay = false;
    co_await engine::UntilOrTimeout(Patience, &Wardrobe::HasItemList);
}

Wardrobe::Choices Wardrobe::ChooseModels(const std::string& equipment, bool woman) {
    const auto& all = AvatarClothingPropsManager::Instance();
    Choices choices;
    // Read the part of the body from the model, not from the outfit's text: the text may come from another
    // player, and may be wrong.
    const auto add = [&](const std::string& id, bool onlyNeeded) {
        const auto model = all.FindSaveInfo(id);
        if (!model) return;
        if (onlyNeeded &&
            std::ranges::find(Needed, ModelEquipmentPartEnum{model->equipPart}) == std::end(Needed))
            return;
        auto& models = choices[model->equipPart];
        constexpr size_t Enough = 3;
        if (models.size() < Enough) models.push_back(model);
    };
    if (!equipment.empty()) {
        try {
            bool isIdNotFound = false;
            const auto outfit = all.NewCompressString2ItemDict(
                equipment, isIdNotFound, woman ? AvatarGender::Female : AvatarGender::Male);
            for (const auto* dict : {&outfit.itemDict, &outfit.baseDict}) {
                for (const auto& [part, item] : *dict) add(item.info.id, false);
            }
        } catch (const std::exception& error) {
            engine::LogWarning("Can't read an outfit, so parts of it are replaced by standard clothes: {0}",
                               error.what());
        }
    }
    const auto& tables = GlobalData::Instance().MainConfig;
    const auto first = tables ? tables->GetConfig<CustomizationAvatarInitEquipData>() : nullptr;
    if (!first) return choices;
    for (const auto& [part, item] : first->StandardEquipData[woman]) add(item->equip_path, true);
    return choices;
}

JoinedMesh Wardrobe::JoinOutfit(const std::vector<Worn>& worn, const Pieces& skin, bool head) {
    std::vector<const FigurePiece*> pieces;
    for (const FigurePiece& piece : skin) {
        const auto covers = [&](const Worn& one) { return FindSlot(*one.info, piece.slot) != nullptr; };
        if (IsOnHead(piece.slot) == head && std::ranges::none_of(worn, covers)) pieces.push_back(&piece);
    }
    for (const Worn& own : worn) {
        for (const FigurePiece& piece : *own.pieces) {
            const auto* claim = FindSlot(*own.info, piece.slot);
            const auto covers = [&](const Worn& other) {
                const auto* stronger = FindSlot(*other.info, piece.slot);
                return stronger && !stronger->lowPriority;
            };
            const bool givesWay = claim && claim->lowPriority;
            if (IsOnHead(piece.slot) == head && !(givesWay && std::ranges::any_of(worn, covers)))
                pieces.push_back(&piece);
        }
    }
    JoinedMesh joined = JoinPieces(pieces);
    // Models of jackets include the front of a shirt. Give it the colour of the top below the jacket.
    for (const Worn& own : worn) {
        if (ModelEquipmentPartEnum{own.info->equipPart} == ModelEquipmentPartEnum::上衣)
            std::ranges::replace(joined.materials, "Shirt", DyeableMaterial(*own.pieces));
    }
    return joined;
}

engine::Task<std::shared_ptr<const Wardrobe::OutfitMeshes>> Wardrobe::FetchOutfit(std::string equipment,
                                                                                  bool woman) {
    const auto body = co_await FetchBody(woman);
    if (!body) co_return nullptr;
    const Choices choices = ChooseModels(equipment, woman);
    // Start to load all models at once. The next loop only waits for them.
    std::vector<std::shared_ptr<engine::AssetLoad<Template>>> loads;
    for (const auto& [part, models] : choices) {
        if (!m_pieces.contains(models.front()->addressablePath))
            loads.push_back(engine::Catalog::OfClient().LoadAsset<Template>(models.front()->addressablePath));
    }
    std::vector<Worn> worn;
    std::string name = woman ? "f" : "m";
    for (const auto& [part, models] : choices) {
        for (const auto& model : models) {
            const auto pieces = co_await FetchPieces(model->addressablePath);
            if (!pieces) continue;
            worn.push_back({model, pieces});
            name += " " + model->id;
            break;
        }
    }
    // If several figures need the same outfit at once, only the first one makes it, and the others wait.
    while (!m_sewing[name].expired()) co_await engine::NextFrame();
    if (auto known = m_outfits[name].lock()) co_return known;
    const auto sews = std::make_shared<char>();
    m_sewing[name] = sews;
    const auto isOver = [](const auto& entry) { return entry.second.expired(); };
    std::erase_if(m_outfits, isOver);
    std::erase_if(m_sewing, isOver);
    const auto joining = engine::RunInBackground([worn, skin = body->skin] {
        return std::pair(JoinOutfit(worn, *skin, true), JoinOutfit(worn, *skin, false));
    });
    auto [head, whole] = co_await joining;
    const auto outfit = std::make_shared<const OutfitMeshes>(
        OutfitMeshes{FigureMesh(std::move(head)), FigureMesh(std::move(whole))});
    m_outfits[name] = outfit;
    co_return outfit;
}

}  // namespace Hotfix
