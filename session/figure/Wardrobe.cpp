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
#include "engine/scene/Answer.h"
#include "engine/scene/Background.h"

namespace Hotfix {

using engine::Asset;
using engine::Template;
using Telvo::Zuzi::QEL::Avatar::Protocol::AvatarClothingPropsManager;
using Telvo::Zuzi::QEL::Avatar::Protocol::IAvatarService;
using Telvo::Zuzi::QEL::MetaCore::GlobalData;
using namespace Telvo::Zuzi::QEL::Config::Define::Avatar;

namespace {

/// Nobody goes without these.
constexpr ModelEquipmentPartEnum Needed[] = {ModelEquipmentPartEnum::头发, ModelEquipmentPartEnum::上衣,
                                             ModelEquipmentPartEnum::裤子, ModelEquipmentPartEnum::鞋子};

/// What goes with the head when that is hidden.
bool IsOnHead(const std::string& slot) {
    return slot == "hair_mesh" || slot == "lower_hair_mesh" || slot == "head_mesh" || slot == "EyeOrnament";
}

/// None when the model doesn't touch the slot.
const ModelEquipmentPartsSave* ClaimOn(const ModelInfoSave& model, const std::string& slot) {
    const auto claim =
        std::ranges::find(model.partsList, "NewStandard_" + slot, &ModelEquipmentPartsSave::name);
    return claim == model.partsList.end() || !claim->isChoose ? nullptr : &*claim;
}

/// The first material that only this thing has.
std::string DyeableOf(const std::vector<Piece>& pieces) {
    for (const Piece& piece : pieces) {
        for (const Piece::Area& area : piece.areas) {
            if (area.material.starts_with("Wear_")) return area.material;
        }
    }
    return "Shirt";
}

}  // namespace

engine::Task<> Wardrobe::Turn() {
    constexpr int MostInAFrame = 4;
    while (true) {
        const uint64_t frame = engine::Application::Get().clock.FrameCount();
        if (std::exchange(m_frame, frame) != frame) m_turns = 0;
        if (m_turns++ < MostInAFrame) co_return;
        co_await engine::NextFrame();
    }
}

// --- Models

std::shared_ptr<const Wardrobe::Pieces> Wardrobe::Read(const engine::SceneObject& model) {
    model.Walk(true, [this](engine::SceneObject& object) {
        const auto renderer = object.GetComponent<engine::Renderer>();
        if (!renderer) return;
        for (const auto& material : renderer->SharedMaterials()) {
            if (material)
                m_dyes[material->name] = {material->ColourOf("_Color"), material->Float("_Roughness"),
                                          material->Float("_Soft")};
        }
    });
    return std::make_shared<const Pieces>(PiecesOf(model));
}

engine::Task<std::shared_ptr<const Wardrobe::Pieces>> Wardrobe::FetchPieces(std::string key) {
    if (const auto known = m_pieces.find(key); known != m_pieces.end()) co_return known->second;
    const auto load = engine::Catalog::Internal().LoadAsset<Template>(key);
    co_await load;
    if (!load->Result()) co_return nullptr;
    auto& pieces = m_pieces[key];
    if (!pieces) pieces = Read(load->Result()->Root());
    co_return pieces;
}

engine::Task<std::set<std::string>> Wardrobe::FetchMaterials(std::string id) {
    std::set<std::string> materials;
    const auto model = AvatarClothingPropsManager::Instance().FindSaveInfo(id);
    if (!model) co_return materials;
    const auto pieces = co_await FetchPieces(model->addressablePath);
    if (!pieces) co_return materials;
    for (const Piece& piece : *pieces) {
        for (const Piece::Area& area : piece.areas) materials.insert(area.material);
    }
    co_return materials;
}

bool Wardrobe::Body::IsWoman() const { return staticId == AvatarDefine::AVATAR_STANDARD_FEMALE_ID; }

engine::Task<std::shared_ptr<const Wardrobe::Body>> Wardrobe::FetchBody(bool woman) {
    if (m_bodies[woman]) co_return m_bodies[woman];
    const auto load = engine::Catalog::Internal().LoadAsset<Template>(woman ? "Models/Avatar/Female.glb"
                                                                            : "Models/Avatar/Male.glb");
    co_await load;
    if (!load->Result() || m_bodies[woman]) co_return m_bodies[woman];

    const Asset<Template> model = load->Result();
    Pieces skin = *Read(model->Root());
    const auto isFace = [](const Piece& piece) { return piece.mesh->BlendShapeCount() > 0; };
    const auto face = std::ranges::find_if(skin, isFace);
    std::shared_ptr<const Sheet> sheet;
    if (face != skin.end()) {
        // Everybody has the same one; bones shape it.
        const auto sewing = engine::Background([face = *face] { return Sew({&face}); });
        sheet = std::make_shared<const Sheet>(co_await sewing);
        std::erase_if(skin, isFace);
    }
    if (m_bodies[woman]) co_return m_bodies[woman];
    // Copies begin without a mesh; three of the renderers will do.
    const auto material = Asset<engine::Material>::Make(engine::Shader::Find("Standard"), "Figure");
    material->EnableKeyword("_DYED");
    // Whoever fades would show teeth and what else is inside a head.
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
        // Whoever sits or dances isn't where the meshes were made.
        renderer->SetUpdateWhenOffScreen(true);
        const std::string name = object.Name();
        // Hair and clothes are round all over: a pixel more or less doesn't show.
        if (name == "head_mesh") renderer->tolerance = 0.6f;
        if (name == "left_hand_mesh") renderer->tolerance = 1.3f;
        if (name != "face_mesh" && name != "head_mesh" && name != "left_hand_mesh") spare.push_back(&object);
    });
    for (engine::SceneObject* object : spare) object->Destroy();
    const int32_t id =
        woman ? AvatarDefine::AVATAR_STANDARD_FEMALE_ID : AvatarDefine::AVATAR_STANDARD_MALE_ID;
    // Before anybody has moved.
    AvatarBoneIniData::GetIniBoneData(id, model->Root().Transform());
    m_bodies[woman] =
        std::make_shared<const Body>(Body{model, id, std::make_shared<const Pieces>(std::move(skin)), sheet});
    co_return m_bodies[woman];
}

// --- Outfits

bool Wardrobe::KnowsItems() { return !AvatarClothingPropsManager::Instance().quickstaticIDInfoDict.Empty(); }

engine::Task<> Wardrobe::WaitForTables() {
    // Scenes may be shown before them.
    co_await engine::Until([] {
        const auto& tables = GlobalData::Instance().MainConfig;
        return tables && !tables->Configs().empty();
    });
    constexpr double Patience = 5;
    const auto hasModels = [] { return !AvatarClothingPropsManager::Instance().saveModelDict.Empty(); };
    if (!co_await engine::Within(Patience, hasModels) && !std::exchange(m_toldOfDelay, true))
        Telvo::Zuzi::QEL::UI::Utils::ShowTips("clothes_delayed");
    co_await engine::Until(hasModels);
    m_toldOfDelay = false;
    co_await engine::Within(Patience, &Wardrobe::KnowsItems);
}

Wardrobe::Choices Wardrobe::Choose(const std::string& equipment, bool woman) {
    const auto& all = AvatarClothingPropsManager::Instance();
    Choices choices;
    // The model knows where it is worn: the text comes from others.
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
            engine::LogWarning("An outfit can't be read: {0}", error.what());
        }
    }
    const auto& tables = GlobalData::Instance().MainConfig;
    const auto first = tables ? tables->GetConfig<CustomizationAvatarInitEquipData>() : nullptr;
    if (!first) return choices;
    for (const auto& [part, item] : first->StandardEquipData[woman]) add(item->equip_path, true);
    return choices;
}

Sewn Wardrobe::SewSheet(const std::vector<Worn>& worn, const Pieces& skin, bool head) {
    std::vector<const Piece*> pieces;
    for (const Piece& piece : skin) {
        const auto covers = [&](const Worn& one) { return ClaimOn(*one.info, piece.slot) != nullptr; };
        if (IsOnHead(piece.slot) == head && std::ranges::none_of(worn, covers)) pieces.push_back(&piece);
    }
    for (const Worn& own : worn) {
        for (const Piece& piece : *own.pieces) {
            const auto* claim = ClaimOn(*own.info, piece.slot);
            const auto covers = [&](const Worn& other) {
                const auto* stronger = ClaimOn(*other.info, piece.slot);
                return stronger && !stronger->lowPriority;
            };
            const bool givesWay = claim && claim->lowPriority;
            if (IsOnHead(piece.slot) == head && !(givesWay && std::ranges::any_of(worn, covers)))
                pieces.push_back(&piece);
        }
    }
    Sewn sheet = Sew(pieces);
    // Jackets bring the front of a shirt: it has the colour of the one that is worn below them.
    for (const Worn& own : worn) {
        if (ModelEquipmentPartEnum{own.info->equipPart} == ModelEquipmentPartEnum::上衣)
            std::ranges::replace(sheet.materials, "Shirt", DyeableOf(*own.pieces));
    }
    return sheet;
}

engine::Task<std::shared_ptr<const Wardrobe::Suit>> Wardrobe::FetchSuit(std::string equipment, bool woman) {
    const auto body = co_await FetchBody(woman);
    if (!body) co_return nullptr;
    const Choices choices = Choose(equipment, woman);
    // All of them begin to load; below they are only waited for.
    std::vector<std::shared_ptr<engine::AssetLoad<Template>>> loads;
    for (const auto& [part, models] : choices) {
        if (!m_pieces.contains(models.front()->addressablePath))
            loads.push_back(engine::Catalog::Internal().LoadAsset<Template>(models.front()->addressablePath));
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
    // Of those who come together in one suit, the first one sews it.
    while (!m_sewing[name].expired()) co_await engine::NextFrame();
    if (auto known = m_suits[name].lock()) co_return known;
    const auto sews = std::make_shared<char>();
    m_sewing[name] = sews;
    const auto isOver = [](const auto& entry) { return entry.second.expired(); };
    std::erase_if(m_suits, isOver);
    std::erase_if(m_sewing, isOver);
    const auto sewing = engine::Background([worn, skin = body->skin] {
        return std::pair(SewSheet(worn, *skin, true), SewSheet(worn, *skin, false));
    });
    auto [head, whole] = co_await sewing;
    const auto suit = std::make_shared<const Suit>(Suit{Sheet(std::move(head)), Sheet(std::move(whole))});
    m_suits[name] = suit;
    co_return suit;
}

}  // namespace Hotfix
