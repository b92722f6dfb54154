#include "client/venue/pool/SeatsPool.h"

#include <algorithm>
#include <cmath>

#include "client/player/rig/Player.h"
#include "client/venue/behaviours/Adam_Player_NPC.h"
#include "client/venue/pool/AniMapPlayer.h"
#include "client/venue/skinning/ECS_GPUAnimator.h"
#include "engine/assets/Resources.h"
#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/render/Camera.h"
#include "engine/render/Renderer.h"
#include "engine/render/Shapes.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"

using engine::SceneObject;
using engine::Vector3;

namespace {

constexpr auto SittingClip = Adam_Player_NPC::SIT_ANI;
/// People sit turned to the stage, and lean back.
const Vector3 Leaning{-20, 180, 0};
/// Of what the visibility test sees: layers 9 to 13, and the cubes' own.
constexpr uint32_t TestLayers = 0x3e00;
constexpr int CubeLayer = 13;

}  // namespace

// --- Reading

void SeatsPool::ReadSeats() {
    if (!seats) throw engine::InvalidArgumentError("There is no list of seats");
    for (const std::string& line : engine::Split(engine::Trim(seats->Text()), "\n")) {
        const std::vector<std::string> cells = engine::Split(engine::Trim(line), ",");
        float n[7];
        for (size_t i = 0; i < 7; ++i) {
            const auto number = i < cells.size() ? engine::ParseFloat(cells[i]) : std::nullopt;
            if (!number) throw engine::InvalidArgumentError("The seat \"" + line + "\" can't be read");
            n[i] = static_cast<float>(*number);
        }
        _locations.push_back({.seatID = static_cast<int32_t>(_locations.size()),
                              .position = {n[0], n[1], n[2]},
                              .rotation = engine::Quaternion{n[3], n[4], n[5], n[6]}.Normalised()});
    }
}

void SeatsPool::ReadSheets() {
    for (int32_t group = 1; group <= atlasNum; ++group) {
        const std::string folder = engine::Format("atlas{0}", group);
        const auto texts = engine::Resources::LoadAll<engine::TextFile>(folder);
        const auto textures = engine::Resources::LoadAll<engine::Texture>(folder);
        if (texts.empty() || texts.size() != textures.size()) {
            // Nobody knows which belongs to which.
            engine::LogError("{0}: {1} sheets have {2} descriptions", folder, textures.size(), texts.size());
            continue;
        }
        auto& pools = _randomBillBoardPools.emplace_back();
        for (size_t i = 0; i < texts.size(); ++i)
            engine::Guarded("A sheet of spectators", [&] {
                pools.push_back(
                    std::make_unique<BillboardPool>(Atlas::CreateAtlas(texts[i]->Text()), textures[i]));
            });
    }
    std::erase_if(_randomBillBoardPools, [](const auto& pools) { return pools.empty(); });
}

void SeatsPool::Clear() {
    for (engine::TaskHandle& task : m_tasks) task.Stop();
    m_tasks.clear();
    for (Location& seat : _locations) {
        if (seat.chair) seat.chair->Destroy();
        if (seat.animation && seat.statu == SeatStatus::Robot) seat.animation->Destroy();
    }
    for (const auto& object : m_crowd) {
        if (object) object->Destroy();
    }
    m_crowd.clear();
    _locations.clear();
    _seatsIdx.clear();
    _randomBillBoardPools.clear();
    InitComplete = false;
}

void SeatsPool::Init() {
    Clear();
    ReadSeats();
    ReadSheets();
    InitComplete = true;
    m_tasks.push_back(StartTask(RefreshBillboards()));
    m_tasks.push_back(StartTask(RefillRobots()));
}

// --- Sitting down

size_t SeatsPool::NearCount() const {
    return std::min(_locations.size(), static_cast<size_t>(std::max(lod1Count, 0)));
}

void SeatsPool::SitDown(SceneObject& figure, const Location& seat) const {
    figure.Transform().SetPositionAndRotation(seat.position + PlayerOffset,
                                              seat.rotation * engine::Quaternion::Euler(Leaning));
}

void SeatsPool::PutChair(Location& seat) {
    if (seat.chair || !chairPrefab) return;
    seat.chair = engine::Instantiate(chairPrefab->Root(), &Owner());
    seat.chair->Transform().SetPositionAndRotation(seat.position, seat.rotation);
    seat.chair->SetActive(true);
}

/// Any, but no twin of somebody near, as far as there are others.
int SeatsPool::ChooseLook(const Location& seat) const {
    constexpr float Near = 2;
    constexpr int Attempts = 5;
    int look = 0;
    for (int i = 0; i < Attempts; ++i) {
        look = engine::Random::Range(0, static_cast<int>(animPrefabs.size()));
        const auto end = _locations.begin() + static_cast<ptrdiff_t>(NearCount());
        if (std::none_of(_locations.begin(), end, [&](const Location& other) {
                return other.look == look && &other != &seat &&
                       Distance(other.position, seat.position) < Near;
            }))
            break;
    }
    return look;
}

void SeatsPool::PutRobot(Location& seat, bool named) {
    if (animPrefabs.empty()) return;
    seat.look = ChooseLook(seat);
    const auto any = static_cast<size_t>(seat.look);
    if (!animPrefabs[any]) return;
    seat.animation = engine::Instantiate(animPrefabs[any]->Root(), &Owner());
    if (named) seat.animation->SetName(engine::Format("{0}_{1}", seat.animation->Name(), seat.seatID));
    SitDown(*seat.animation, seat);
    seat.animation->SetActive(true);
    if (const auto animator = seat.animation->GetComponentBelow<ECS_GPUAnimator>())
        animator->Play(SittingClip);
    PutChair(seat);
    seat.statu = SeatStatus::Robot;
}

void SeatsPool::PlayerLogin(int32_t seatID, SceneObject* playerGo) {
    Init();
    if (!playerGo || seatID < 1 || static_cast<size_t>(seatID) > _locations.size()) {
        Clear();
        return engine::LogError("There is no seat {0} for the own player", seatID);
    }
    Location& own = _locations[static_cast<size_t>(seatID - 1)];
    const Vector3 place = own.position + PlayerOffset - Vector3::Up();
    playerGo->Transform().SetPosition(place);
    own.statu = SeatStatus::RealPerson;
    PutChair(own);
    m_PlayerRoot = &playerGo->Transform();

    for (Location& seat : _locations) seat.distance = Distance(seat.position, place);
    std::ranges::sort(_locations, {}, &Location::distance);
    _seatsIdx.resize(_locations.size());
    for (size_t i = 0; i < _locations.size(); ++i)
        _seatsIdx[static_cast<size_t>(_locations[i].seatID)] = static_cast<int32_t>(i);

    for (size_t i = 0; i < NearCount(); ++i) {
        if (_locations[i].statu == SeatStatus::None) PutRobot(_locations[i], true);
    }
    for (const auto& pools : _randomBillBoardPools) {
        for (const auto& pool : pools) pool->SetPlayerPosition(place);
    }
    for (size_t i = NearCount(); i < _locations.size(); ++i) {
        Location& seat = _locations[i];
        if (seat.statu != SeatStatus::None) continue;
        const auto m = engine::Matrix::Place(seat.position, seat.rotation, Vector3::One());
        seat.pool = GetClosestPool(m);
        if (seat.pool) seat.quadIdx = seat.pool->AddUser(m);
    }
    for (const auto& pools : _randomBillBoardPools) {
        for (const auto& pool : pools) {
            m_crowd.emplace_back(pool->BuildMesh());
            m_crowd.back()->SetParent(&Owner());
        }
    }
}

BillboardPool* SeatsPool::GetClosestPool(const engine::Matrix& m) {
    if (_randomBillBoardPools.empty()) return nullptr;
    const auto any = engine::Random::Range(0, static_cast<int>(_randomBillBoardPools.size()));
    const auto& pools = _randomBillBoardPools[static_cast<size_t>(any)];
    return std::ranges::min_element(pools, {}, [&](const auto& pool) { return pool->ViewDistance(m); })
        ->get();
}

SeatsPool::Location* SeatsPool::Find(int32_t seatId) {
    if (seatId >= 0 && static_cast<size_t>(seatId) < _seatsIdx.size())
        return &_locations[static_cast<size_t>(_seatsIdx[static_cast<size_t>(seatId)])];
    engine::LogError("There is no seat {0} yet", seatId);
    return nullptr;
}

void SeatsPool::UserAdd(SceneObject* avatar, int32_t seatId) {
    Location* seat = Find(seatId);
    if (!avatar || !seat) return;
    engine::LogInfo("##### Player Add 4  id:{0}", seatId);
    avatar->SetName(engine::Format("{0}_{1}", avatar->Name(), seatId));
    const auto place = static_cast<size_t>(seat - _locations.data());
    engine::LogInfo("##### Player Add 5  id:{0}", place);
    // Somebody else's picture sits there already.
    if (place >= NearCount()) return avatar->SetActive(false);
    if (seat->statu == SeatStatus::RealPerson)
        return engine::LogInfo("##### seatID real persion:{0}", seatId);
    if (seat->animation) seat->animation->Destroy();
    SitDown(*avatar, *seat);
    if (const auto spectator = avatar->GetComponent<Adam_Player_NPC>()) {
        spectator->SetEnabled(false);
        spectator->PlayAnimation(SittingClip);
    }
    if (const auto animator = avatar->GetComponentBelow<engine::Animator>())
        animator->SetParameter("isSitdown", 1);
    seat->animation = avatar;
    seat->statu = SeatStatus::RealPerson;
}

void SeatsPool::UserDelete(int32_t seatId) {
    Location* seat = Find(seatId);
    if (!seat) return;
    seat->animation = nullptr;
    seat->statu = SeatStatus::None;
}

SeatStatus SeatsPool::StatusOf(int32_t seatId) const {
    const auto* seat = const_cast<SeatsPool*>(this)->Find(seatId);
    return seat ? seat->statu : SeatStatus::None;
}

bool SeatsPool::IsVisible(int32_t seatId) const {
    const auto* seat = const_cast<SeatsPool*>(this)->Find(seatId);
    return seat && seat->visible;
}

// --- Life among them

void SeatsPool::SetUserState(int32_t seatId, int32_t animIdx) {
    if (_seatsIdx.empty()) return;
    const Location* seat = Find(seatId);
    if (!seat) return;
    if (seat->animation) {
        for (AniMapPlayer* player : seat->animation->GetComponentsBelow<AniMapPlayer>())
            player->PlayAnimation(animIdx, false);
    } else if (seat->pool) {
        seat->pool->SetUserState(seat->quadIdx, animIdx);
    }
}

engine::Task<> SeatsPool::RefreshBillboards() {
    std::vector<int32_t> waiting;
    for (;;) {
        co_await engine::Seconds(1);
        waiting.clear();
        for (size_t i = NearCount(); i < _locations.size(); ++i) waiting.push_back(_locations[i].seatID);
        const int32_t animation = engine::Random::Range(0, 4);
        for (int n = static_cast<int>(engine::Application::Get().clock.FrameTime() * 10000);
             n > 0 && !waiting.empty(); --n) {
            std::swap(
                waiting[static_cast<size_t>(engine::Random::Range(0, static_cast<int>(waiting.size())))],
                waiting.back());
            SetUserState(waiting.back(), animation);
            waiting.pop_back();
        }
        for (const auto& pools : _randomBillBoardPools) {
            for (const auto& pool : pools) pool->RefreshMesh();
        }
    }
}

engine::Task<> SeatsPool::RefillRobots() {
    for (;;) {
        co_await engine::Seconds(20);
        for (size_t i = 0; i < NearCount(); ++i) {
            if (_locations[i].statu == SeatStatus::None) PutRobot(_locations[i], false);
        }
    }
}

// --- Who can be seen

int32_t SeatsPool::ToInt(engine::Colour c) {
    if (c.a <= 0.45f || c.a >= 0.55f) return -1;
    const auto byte = [](float part) { return static_cast<int32_t>(std::lround(part * 255)); };
    return byte(c.b) | byte(c.g) << 8 | byte(c.r) << 16;
}

engine::Colour SeatsPool::ToColor(uint32_t i) {
    const auto part = [&](int shift) { return static_cast<float>(i >> shift & 255) / 255; };
    return {part(16), part(8), part(0), 0.5f};
}

void SeatsPool::StartCulling() {
    const auto head = Telvo::VR::Player::Instance()->hmdTransform();
    const auto camera = head ? head->Owner().GetComponentBelow<engine::Camera>(true) : nullptr;
    if (!camera || !boxMaterial) return engine::LogError("Nobody can look for the seats that are seen");

    const engine::CameraClear clear = std::exchange(camera->clear, engine::CameraClear::Colour);
    const uint32_t mask = std::exchange(camera->cullingMask, TestLayers);
    std::vector<SceneObject*> cubes;
    const engine::Asset<engine::Mesh> box = engine::shapes::Cube();
    for (size_t i = 0; i < _locations.size(); ++i) {
        SceneObject* cube = SceneObject::Create("Seat");
        cube->SetLayer(CubeLayer);
        cube->Transform().SetPosition(_locations[i].position);
        cube->Transform().SetLocalScale(Vector3::One() * 0.8f);
        const auto renderer = cube->AddComponent<engine::MeshRenderer>();
        renderer->SetMesh(box);
        renderer->SetSharedMaterial(boxMaterial);
        engine::PropertyBlock block;
        block.SetColour("_SeatID", ToColor(static_cast<uint32_t>(i)));
        renderer->SetPropertyBlock(block);
        cubes.push_back(cube);
    }
    const auto around = engine::Asset<engine::CubeTexture>::Make(1024, "Seats");
    camera->RenderToCube(around);
    camera->clear = clear;
    camera->cullingMask = mask;
    for (SceneObject* cube : cubes) cube->Destroy();

    for (int face = 0; face < 6; ++face) {
        const auto picture = around->ReadFace(face);
        const std::span<const std::byte> bytes = picture->Bytes();
        for (size_t i = 0; i + 4 <= bytes.size(); i += 4) {
            const auto part = [&](size_t k) { return static_cast<float>(bytes[i + k]) / 255; };
            const int32_t seat = ToInt({part(0), part(1), part(2), part(3)});
            if (seat >= 0 && static_cast<size_t>(seat) < _locations.size())
                _locations[static_cast<size_t>(seat)].visible = true;
        }
    }
}
