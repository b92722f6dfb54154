#include "client/venue/pool/SeatsPool.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "client/player/rig/Player.h"
#include "client/venue/ForEachPart.h"
#include "client/venue/FrameBudget.h"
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
/// Rotation of sitting people relative to their seat, in degrees. They face the stage and lean back.
const Vector3 Leaning{-20, 180, 0};
/// Layers that StartCulling() renders to find the visible seats: 9 to 13. The cubes that stand for the seats
/// are on layer 13.
constexpr uint32_t TestLayers = 0x3e00;
constexpr int CubeLayer = 13;

/// Returns the number at the end of a path, or -1 if there is none.
int32_t TrailingNumber(const std::string& path) {
    return engine::ParseInteger<int32_t>(path.substr(path.find_last_not_of("0123456789") + 1)).value_or(-1);
}

}  // namespace

// --- Loading

void SeatsPool::ReadSeats() {
    if (!seats) throw engine::InvalidArgumentError("The list of seats is missing");
    ForEachPart(engine::Trim(seats->Text()), '\n', [this](std::string_view line) {
        std::array<float, 7> n;
        size_t cells = 0;
        bool whole = true;
        ForEachPart(line, ',', [&](std::string_view cell) {
            const size_t i = cells++;
            if (i >= n.size()) return;
            const auto number = engine::ParseFloat(cell);
            whole = whole && number;
            n[i] = number.value_or(0);
        });
        if (!whole || cells < n.size())
            throw engine::InvalidArgumentError("The seat \"" + std::string(line) + "\" can't be read");
        _locations.push_back({.seatID = SeatId(static_cast<int32_t>(_locations.size())),
                              .position = {n[0], n[1], n[2]},
                              .rotation = engine::Quaternion{n[3], n[4], n[5], n[6]}.Normalised()});
    });
}

engine::Task<> SeatsPool::ReadSheets() {
    struct Sheet {
        std::shared_ptr<engine::AssetLoad<engine::TextFile>> about;
        std::shared_ptr<engine::AssetLoad<engine::Texture>> picture;
    };
    std::vector<std::map<int32_t, Sheet>> folders;
    for (int32_t group = 1; group <= atlasNum; ++group) {
        const std::string folder = engine::Format("atlas{0}", group);
        auto& sheets = folders.emplace_back();
        for (const std::string& path : engine::Resources::List<engine::TextFile>(folder))
            sheets[TrailingNumber(path)].about = engine::Resources::LoadAsync<engine::TextFile>(path);
        for (const std::string& path : engine::Resources::List<engine::Texture>(folder))
            sheets[TrailingNumber(path)].picture = engine::Resources::LoadAsync<engine::Texture>(path);
    }
    for (size_t i = 0; i < folders.size(); ++i) {
        auto& pools = _randomBillBoardPools.emplace_back();
        if (folders[i].empty()) engine::LogError("There are no sprite sheets in atlas{0}", i + 1);
        for (const auto& [number, sheet] : folders[i]) {
            if (sheet.about) co_await sheet.about;
            if (sheet.picture) co_await sheet.picture;
            const auto about = sheet.about ? sheet.about->Result() : nullptr;
            const auto picture = sheet.picture ? sheet.picture->Result() : nullptr;
            if (!about || !picture) {
                engine::LogError("atlas{0}: the sprite sheet {1} has no {2}", i + 1, number,
                                 about ? "image" : "description");
                continue;
            }
            engine::CatchAndLog("Can't load a sprite sheet of spectators", [&] {
                pools.push_back(std::make_unique<BillboardPool>(Atlas::CreateAtlas(about->Text()), picture));
            });
            if (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
        }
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
    m_ownSeat.reset();
    InitComplete = false;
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

/// Chooses the template for the figure on a seat, so that neighbours look different. Returns the index of a
/// random template that no figure within two metres uses. If all are in use there, returns the one whose
/// nearest figure is farthest away.
int SeatsPool::ChooseLook(const Location& seat) const {
    constexpr float Near = 2;
    std::vector<float> twins(animPrefabs.size(), Near);
    // Seats near this one have a similar distance from the player. `_locations` is sorted by that distance,
    // so only a part of it has to be checked.
    const auto begin = _locations.begin(), end = begin + static_cast<ptrdiff_t>(NearCount());
    for (auto other = std::ranges::lower_bound(begin, end, seat.distance - Near, {}, &Location::distance);
         other != end && other->distance < seat.distance + Near; ++other) {
        if (other->look < 0 || &*other == &seat) continue;
        float& twin = twins[static_cast<size_t>(other->look)];
        twin = std::min(twin, Distance(other->position, seat.position));
    }
    const float farthest = std::ranges::max(twins);
    int choice = engine::Random::Range(0, static_cast<int>(std::ranges::count(twins, farthest)));
    return static_cast<int>(
        std::ranges::find_if(twins, [&](float twin) { return twin == farthest && choice-- == 0; }) -
        twins.begin());
}

void SeatsPool::PutRobot(Location& seat, bool named) {
    if (animPrefabs.empty()) return;
    seat.look = ChooseLook(seat);
    const auto any = static_cast<size_t>(seat.look);
    if (!animPrefabs[any]) return;
    seat.animation = engine::Instantiate(animPrefabs[any]->Root(), &Owner());
    if (named) seat.animation->SetName(engine::Format("{0}_{1}", seat.animation->Name(), seat.seatID.id));
    SitDown(*seat.animation, seat);
    seat.animation->SetActive(true);
    if (const auto animator = seat.animation->GetComponentBelow<ECS_GPUAnimator>())
        animator->Play(SittingClip);
    PutChair(seat);
    seat.statu = SeatStatus::Robot;
}

void SeatsPool::PlayerLogin(SeatNumber seat, SceneObject* playerGo) {
    Clear();
    ReadSeats();
    if (!playerGo || seat.number < 1 || static_cast<size_t>(seat.number) > _locations.size()) {
        Clear();
        return engine::LogError("There is no seat {0} for the local player", seat.number);
    }
    m_ownSeat = seat;
    Location& own = _locations[static_cast<size_t>(m_ownSeat->id)];
    const Vector3 place = own.position + PlayerOffset - Vector3::Up();
    playerGo->Transform().SetPosition(place);
    own.statu = SeatStatus::RealPerson;
    PutChair(own);
    m_PlayerRoot = &playerGo->Transform();

    for (Location& other : _locations) other.distance = Distance(other.position, place);
    std::ranges::sort(_locations, {}, &Location::distance);
    _seatsIdx.resize(_locations.size());
    for (size_t i = 0; i < _locations.size(); ++i)
        _seatsIdx[static_cast<size_t>(_locations[i].seatID.id)] = static_cast<int32_t>(i);
    m_tasks.push_back(StartTask(FillSeats(place)));
}

engine::Task<> SeatsPool::FillSeats(Vector3 player) {
    co_await PutRobots(true);
    co_await ReadSheets();
    co_await AddBillboards(player);
    InitComplete = true;
    m_tasks.push_back(StartTask(RefreshBillboards()));
    m_tasks.push_back(StartTask(RefillRobots()));
}

engine::Task<> SeatsPool::PutRobots(bool named) {
    // Maximum number of new figures per frame. Limiting the time isn't enough: each figure does most of its
    // setup in the frame after it was created.
    constexpr int InAFrame = 80;
    int made = 0;
    for (size_t i = 0; i < NearCount(); ++i) {
        if (_locations[i].statu != SeatStatus::None) continue;
        PutRobot(_locations[i], named);
        if (++made % InAFrame == 0 || FrameBudget::IsUsedUp()) co_await engine::NextFrame();
    }
}

engine::Task<> SeatsPool::AddBillboards(Vector3 player) {
    for (const auto& pools : _randomBillBoardPools) {
        for (const auto& pool : pools) pool->SetPlayerPosition(player);
    }
    for (size_t i = NearCount(); i < _locations.size(); ++i) {
        Location& seat = _locations[i];
        if (seat.statu != SeatStatus::None) continue;
        const auto m = engine::Matrix::Compose(seat.position, seat.rotation, Vector3::One());
        seat.pool = GetClosestPool(m);
        if (seat.pool) seat.quadIdx = seat.pool->AddUser(m);
        if (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
    }
    for (const auto& pools : _randomBillBoardPools) {
        for (const auto& pool : pools) {
            m_crowd.emplace_back(pool->BuildMesh());
            m_crowd.back()->SetParent(&Owner());
            if (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
        }
    }
}

BillboardPool* SeatsPool::GetClosestPool(const engine::Matrix& m) {
    if (_randomBillBoardPools.empty()) return nullptr;
    const auto& pools = engine::Random::OneOf(_randomBillBoardPools);
    return std::ranges::min_element(pools, {}, [&](const auto& pool) { return pool->ViewDistance(m); })
        ->get();
}

const SeatsPool::Location* SeatsPool::Find(SeatId seat) const {
    if (seat.id >= 0 && static_cast<size_t>(seat.id) < _seatsIdx.size())
        return &_locations[static_cast<size_t>(_seatsIdx[static_cast<size_t>(seat.id)])];
    engine::LogError("The seat {0} doesn't exist, or the seats aren't loaded yet", seat.id);
    return nullptr;
}

SeatAnswer SeatsPool::UserAdd(SceneObject* avatar, SeatId id) {
    Location* seat = Find(id);
    if (!avatar || !seat) return SeatAnswer::NoSeat;
    engine::LogInfo("##### Player Add 4  id:{0}", id.id);
    avatar->SetName(engine::Format("{0}_{1}", avatar->Name(), id.id));
    const auto place = static_cast<size_t>(seat - _locations.data());
    engine::LogInfo("##### Player Add 5  id:{0}", place);
    if (place >= NearCount()) {
        avatar->SetActive(false);
        return SeatAnswer::TooFar;
    }
    if (seat->statu == SeatStatus::RealPerson) {
        engine::LogInfo("##### seatID real persion:{0}", id.id);
        return SeatAnswer::Taken;
    }
    if (seat->animation) seat->animation->Destroy();
    SitDown(*avatar, *seat);
    PutChair(*seat);
    if (const auto spectator = avatar->GetComponent<Adam_Player_NPC>()) {
        spectator->SetEnabled(false);
        spectator->PlayAnimation(SittingClip);
    }
    if (const auto animator = avatar->GetComponentBelow<engine::Animator>())
        animator->SetParameter("isSitdown", 1);
    seat->animation = avatar;
    seat->statu = SeatStatus::RealPerson;
    seat->look = -1;
    return SeatAnswer::Seated;
}

void SeatsPool::UserDelete(SeatId id) {
    Location* seat = Find(id);
    if (!seat) return;
    if (id == m_ownSeat)
        return engine::LogError("Can't clear the seat {0}, because the local player sits there", id.id);
    if (seat->statu == SeatStatus::Robot && seat->animation) seat->animation->Destroy();
    seat->animation = nullptr;
    seat->statu = SeatStatus::None;
    seat->look = -1;
}

SeatStatus SeatsPool::StatusOf(SeatId id) const {
    const Location* seat = Find(id);
    return seat ? seat->statu : SeatStatus::None;
}

bool SeatsPool::IsVisible(SeatId id) const {
    const Location* seat = Find(id);
    return seat && seat->visible;
}

// --- Animation

void SeatsPool::SetUserState(SeatId id, int32_t animIdx) {
    if (_seatsIdx.empty()) return;
    const Location* seat = Find(id);
    if (!seat) return;
    if (seat->animation) {
        for (AniMapPlayer* player : seat->animation->GetComponentsBelow<AniMapPlayer>())
            player->PlayAnimation(animIdx, false);
    } else if (seat->pool) {
        seat->pool->SetUserState(seat->quadIdx, animIdx);
    }
}

engine::Task<> SeatsPool::RefreshBillboards() {
    std::vector<SeatId> waiting;
    for (;;) {
        co_await engine::Seconds(1);
        waiting.clear();
        for (size_t i = NearCount(); i < _locations.size(); ++i) waiting.push_back(_locations[i].seatID);
        const int32_t animation = engine::Random::Range(0, 4);
        for (int n = static_cast<int>(engine::FrameTime() * 10000); n > 0 && !waiting.empty(); --n) {
            std::swap(engine::Random::OneOf(waiting), waiting.back());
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
        co_await PutRobots(false);
    }
}

// --- Visibility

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
    if (!camera || !boxMaterial)
        return engine::LogError(
            "Can't determine the visible seats: the camera or the material for the test is missing");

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
