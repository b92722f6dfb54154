#include "outside/logic/hotfix/figure/Figure.h"

#include <cmath>

#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "client/avatar/service/AvatarBodyFaceMaker.h"
#include "client/avatar/service/AvatarBoneUtils.h"
#include "client/config/IConfigManager.h"
#include "client/config/avatar/AvatarBones.h"
#include "client/core/GlobalData.h"
#include "engine/ui/text/Markup.h"
#include "outside/logic/hotfix/figure/Limits.h"

namespace Hotfix {

using engine::Colour;
using engine::SceneObject;
using engine::SkinnedMeshRenderer;
using engine::Vector4;
using namespace Telvo::Zuzi::QEL;
using Avatar::AvatarBodyFaceMaker;
using Avatar::AvatarBoneUtils;
using Config::Define::Avatar::AvatarBoneIniData;
using Config::Define::Avatar::CustomizationAvatarControlData;

namespace {

/// None until the tables are there.
const Limits* EditorLimits() {
    static std::unique_ptr<Limits> limits;
    const auto& tables = MetaCore::GlobalData::Instance().MainConfig;
    if (const auto table = limits || !tables ? nullptr : tables->GetConfig<CustomizationAvatarControlData>())
        limits = std::make_unique<Limits>(*table);
    return limits.get();
}

}  // namespace

std::map<std::string, Colour> ColoursOf(const std::string& surfaceEx) {
    std::map<std::string, Colour> colours;
    const std::vector<std::string> pieces = engine::Split(surfaceEx, "#");
    if (pieces.size() < 3 || pieces[2].empty()) return colours;
    try {
        using Avatar::Protocol::AvatarClothingPropsManager;
        const auto json = engine::JsonData::Parse(AvatarClothingPropsManager::Decompress(pieces[2]));
        const engine::JsonData* dictionary = json.GetValue("colorDic");
        if (!dictionary) return colours;
        for (const auto& [material, text] : dictionary->Members()) {
            Colour colour;
            if (engine::ui::ReadHexColour(text.AsText(), colour)) colours[material] = colour;
        }
    } catch (const std::exception& error) {
        engine::LogWarning("A figure keeps its own colours: {0}", error.what());
    }
    return colours;
}

// --- The body

void Figure::Embody(std::shared_ptr<const Wardrobe::Body> body) {
    m_made = std::move(body);
    SceneObject* made = engine::Instantiate(m_made->model->Root(), &Owner());
    m_body = made;
    m_animator = made->GetComponent<engine::Animator>();
    made->Walk(true,
               [this](SceneObject& bone) { m_bones.BoneDic.try_emplace(bone.Name(), &bone.Transform()); });
    m_bones.RotateRoot = m_bones.BoneDic["Body"];
    if (!m_animator) return;
    // Or a crowd would look around as one.
    static float phase = 0;
    phase = std::fmod(phase + 0.618f, 1.0f);
    m_animator->Play(clip, phase);
}

void Figure::OnStarted() {
    m_makesItself = !m_made;
    OnEnabled();
}

engine::Task<> Figure::MakeItself() {
    const auto body = co_await Wardrobe::Instance()->FetchBody(woman);
    if (!body) co_return;
    Embody(body);
    m_look = {equipment, surfaceEx};
    m_waits = true;
    co_await Dress();
}

// --- The look

void Figure::Wear(Look look) {
    if (m_makesItself && !m_made) {
        // Its body comes first.
        equipment = std::move(look.equipment);
        surfaceEx = std::move(look.surfaceEx);
        return;
    }
    if (look == m_look && (m_suit || m_dressing.Running())) return;
    m_look = std::move(look);
    m_waits = true;
    m_dressing.Stop();
    if (Owner().ActiveInHierarchy()) m_dressing = StartTask(Dress());
}

/// Tasks end when an object is hidden.
void Figure::OnEnabled() {
    if (m_dressing.Running()) return;
    if (m_makesItself && !m_made)
        m_dressing = StartTask(MakeItself());
    else if (m_waits)
        m_dressing = StartTask(Dress());
}

engine::Task<> Figure::Dress() {
    const auto wardrobe = Wardrobe::Instance();
    auto suit = co_await wardrobe->FetchSuit(m_look.equipment, m_made->staticId == 101);
    co_await Wardrobe::Instance()->Turn();
    m_waits = false;
    if (!suit) co_return;
    m_suit = std::move(suit);
    if (m_made->face) PutOn("face_mesh", *m_made->face);
    PutOn("head_mesh", m_suit->head);
    PutOn("left_hand_mesh", m_suit->body);
    Shape(m_look.surfaceEx);
    Dye(ColoursOf(m_look.surfaceEx));
    OnDressed.Raise();
}

void Figure::PutOn(const char* part, const Wardrobe::Sheet& sheet) {
    const auto renderer = m_bones.BoneDic.at(part)->GetComponent<SkinnedMeshRenderer>();
    renderer->SetMesh(sheet.mesh);
    renderer->bones.clear();
    for (const std::string& bone : sheet.bones) {
        const auto found = m_bones.BoneDic.find(bone);
        renderer->bones.push_back(found == m_bones.BoneDic.end() ? nullptr : found->second);
    }
}

void Figure::Dye(const std::map<std::string, Colour>& colours) {
    const auto wardrobe = Wardrobe::Instance();
    const auto dye = [&](const char* part, const Wardrobe::Sheet& sheet) {
        std::vector<Vector4> dyes, surfaces;
        for (const std::string& material : sheet.materials) {
            const Wardrobe::Dye& own = wardrobe->DyeOf(material);
            const auto chosen = colours.find(material);
            const Colour colour = chosen == colours.end() ? own.colour : chosen->second;
            dyes.push_back({colour.r, colour.g, colour.b, 1});
            surfaces.push_back({own.roughness, own.soft, 0, 0});
        }
        engine::PropertyBlock block;
        block.SetVectors("_Dyes", dyes);
        block.SetVectors("_Surfaces", surfaces);
        m_bones.BoneDic.at(part)->GetComponent<SkinnedMeshRenderer>()->SetPropertyBlock(block);
    };
    if (m_made->face) dye("face_mesh", *m_made->face);
    dye("head_mesh", m_suit->head);
    dye("left_hand_mesh", m_suit->body);
}

void Figure::Shape(const std::string& text) {
    engine::Transform& root = m_body->Transform();
    AvatarBoneUtils::ResetBone(m_made->staticId, &root);
    AvatarBodyFaceMaker::MakeBodyFace(m_bones.BoneDic, m_bones.RotateRoot.Get(), text, [](int32_t) {});
    engine::Transform& ground = *m_bones.RotateRoot;
    constexpr float Highest = 0.3f;
    ground.SetLocalPose({0, std::clamp(ground.LocalPosition().y, -Highest, Highest), 0}, {},
                        engine::Vector3::One());
    const Limits* limits = EditorLimits();
    if (!limits) return;
    for (const auto& [name, rest] : AvatarBoneIniData::GetIniBoneData(m_made->staticId, root)) {
        const auto bone = m_bones.BoneDic.find(name);
        if (bone == m_bones.BoneDic.end() || bone->second == m_bones.RotateRoot) continue;
        limits->Keep(*bone->second, rest.pos / AvatarBodyFaceMaker::Factor,
                     rest.rotation / AvatarBodyFaceMaker::Factor);
    }
}

}  // namespace Hotfix
