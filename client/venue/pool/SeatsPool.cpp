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
    const std::string digits = path.substr(path.find_last_not_of("0123456789") + 1);
    return engine::ParseInteger<int32_t>(digits).value_or(-1);
}

/// Reads the position and rotation of a seat: seven numbers, separated by commas. Ignores what follows them.
/// Returns nothing if a number is missing or invalid.
std::optional<std::array<float, 7>> ReadSeatNumbers(std::string_view line) {
    std::array<float, 7> numbers{};
    for (float& number : numbers) {
        const auto parsed = engine::ParseFloat(TakePart(line, ','));
        if (!parsed) return std::nullopt;
        number = *parsed;
    }
    return numbers;
}

/// The files of a sprite sheet, which are being loaded. Null if a file doesn't exist.
struct SheetFiles {
    std::shared_ptr<engine::AssetLoad<engine::TextFile>> description;
    std::shared_ptr<engine::AssetLoad<engine::Texture>> picture;
};

/// Waits for a file of a sprite sheet. Returns null if the file doesn't exist or can't be loaded.
template <typename T>
engine::Task<engine::Asset<T>> WaitForFile(std::shared_ptr<engine::AssetLoad<T>> load) {
    if (!load) co_return nullptr;
    co_await load;
    co_return load->Result();
}

/// Starts to load all sprite sheets in a folder. Returns them by the number at the end of their file names,
/// which a sheet's picture and its description have in common.
std::map<int32_t, SheetFiles> StartLoadingSheets(const std::string& folder) {
    std::map<int32_t, SheetFiles> sheets;
    for (const std::string& path : engine::Resources::List<engine::TextFile>(folder))
        sheets[TrailingNumber(path)].description = engine::Resources::LoadAsync<engine::TextFile>(path);
    for (const std::string& path : engine::Resources::List<engine::Texture>(folder))
        sheets[TrailingNumber(path)].picture = engine::Resources::LoadAsync<engine::Texture>(path);
    return sheets;
}

}  // namespace

// --- Loading

/// Reads the list of seats. Throws an InvalidArgumentError if it's missing or invalid.
void SeatsPool::ReadSeats() {
    if (!seats) throw engine::InvalidArgumentError("The list of seats is missing");
    ForEachPart(engine::Trim(seats->Text()), '\n', [this](std::string_view line) {
        const auto numbers = ReadSeatNumbers(line);
        if (!numbers)
            throw engine::InvalidArgumentError("The seat \"" + std::string(line) + "\" can't be read");

        const std::array<float, 7>& n = *numbers;
        _locations.push_back({.seatID = SeatId(static_cast<int32_t>(_locations.size())),
                              .position = {n[0], n[1], n[2]},
                              .rotation = engine::Quaternion{n[3], n[4], n[5], n[6]}.Normalised()});
    });
}

/// Loads all sprite sheets, and creates a billboard pool for each.
engine::Task<> SeatsPool::ReadSheets() {
    // Start with all folders at once, then wait for the sheets one after the other.
    std::vector<std::map<int32_t, SheetFiles>> folders;
    for (int32_t folder = 1; folder <= atlasNum; ++folder)
        folders.push_back(StartLoadingSheets(engine::Format("atlas{0}", folder)));

    for (size_t i = 0; i < folders.size(); ++i) {
        auto& pools = _billboardPools.emplace_back();
        if (folders[i].empty()) engine::LogError("There are no sprite sheets in atlas{0}", i + 1);
        for (const auto& [number, sheet] : folders[i]) {
            const auto description = co_await WaitForFile(sheet.description);
            const auto picture = co_await WaitForFile(sheet.picture);
            if (!description || !picture) {
                engine::LogError("atlas{0}: the sprite sheet {1} has no {2}", i + 1, number,
                                 description ? "image" : "description");
                continue;
            }

            engine::CatchAndLog("Can't load a sprite sheet of spectators", [&] {
                Atlas atlas = Atlas::CreateAtlas(description->Text());
                pools.push_back(std::make_unique<BillboardPool>(std::move(atlas), picture));
            });
            if (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
        }
    }

    // GetClosestPool() must find a pool in each group.
    std::erase_if(_billboardPools, [](const auto& pools) { return pools.empty(); });
}

/// Forgets all seats, and removes everything that PlayerLogin() and its tasks have created. Avatars of users
/// stay.
void SeatsPool::Clear() {
    for (engine::TaskHandle& task : m_tasks) task.Stop();
    m_tasks.clear();
    for (Location& seat : _locations) {
        if (seat.chair) seat.chair->Destroy();
        // The avatars of users belong to others.
        if (seat.figure && seat.status == SeatStatus::Robot) seat.figure->Destroy();
    }
    for (const auto& object : m_billboards) {
        if (object) object->Destroy();
    }
    m_billboards.clear();
    _locations.clear();
    _locationIndices.clear();
    _billboardPools.clear();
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

/// Puts a chair on a seat that has none yet.
void SeatsPool::PutChair(Location& seat) {
    if (seat.chair || !chairPrefab) return;
    seat.chair = engine::Instantiate(chairPrefab->Root(), &Owner());
    seat.chair->Transform().SetPositionAndRotation(seat.position, seat.rotation);
    // The template may be inactive.
    seat.chair->SetActive(true);
}

/// Chooses the template for the figure on a seat, so that neighbours look different. Returns the index of a
/// random template that no figure within two metres uses. If all are in use there, returns the one whose
/// nearest figure is farthest away.
int SeatsPool::ChooseTemplate(const Location& seat) const {
    constexpr float NeighbourDistance = 2;
    // For each template, the distance to the nearest figure that uses it. Limited to this value.
    std::vector<float> distances(animPrefabs.size(), NeighbourDistance);

    // Only check seats that are about as far from the player as this one. All others are at least
    // `NeighbourDistance` away from it. `_locations` is sorted by the distance from the player, and only its
    // first NearCount() seats have figures.
    const auto begin = _locations.begin(), end = begin + static_cast<ptrdiff_t>(NearCount());
    for (auto other =
             std::ranges::lower_bound(begin, end, seat.distance - NeighbourDistance, {}, &Location::distance);
         other != end && other->distance < seat.distance + NeighbourDistance; ++other) {
        if (other->templateIndex < 0 || &*other == &seat) continue;
        float& distance = distances[static_cast<size_t>(other->templateIndex)];
        distance = std::min(distance, Distance(other->position, seat.position));
    }

    // Choose one of the templates with the greatest distance at random.
    const float farthest = std::ranges::max(distances);
    std::vector<int> candidates;
    for (size_t i = 0; i < distances.size(); ++i) {
        if (distances[i] == farthest) candidates.push_back(static_cast<int>(i));
    }
    return engine::Random::OneOf(candidates);
}

/// Puts a simulated spectator on a seat. If `named` is true, adds the seat's number to the figure's name.
void SeatsPool::PutRobot(Location& seat, bool named) {
    if (animPrefabs.empty()) return;
    seat.templateIndex = ChooseTemplate(seat);
    const engine::Asset<engine::Template>& chosen = animPrefabs[static_cast<size_t>(seat.templateIndex)];
    if (!chosen) return;

    seat.figure = engine::Instantiate(chosen->Root(), &Owner());
    if (named) seat.figure->SetName(engine::Format("{0}_{1}", seat.figure->Name(), seat.seatID.id));
    SitDown(*seat.figure, seat);
    seat.figure->SetActive(true);
    if (const auto animator = seat.figure->GetComponentBelow<ECS_GPUAnimator>()) animator->Play(SittingClip);

    PutChair(seat);
    seat.status = SeatStatus::Robot;
}

void SeatsPool::PlayerLogin(SeatNumber seat, SceneObject* player) {
    // The player may have had another seat, with other people around it.
    Clear();
    ReadSeats();
    const bool seatExists = seat.number >= 1 && static_cast<size_t>(seat.number) <= _locations.size();
    if (!player || !seatExists) {
        Clear();
        return engine::LogError("There is no seat {0} for the local player", seat.number);
    }

    // Seat the player. The seat's number counts from 1, its id from 0.
    m_ownSeat = seat;
    Location& own = _locations[static_cast<size_t>(m_ownSeat->id)];
    // `PlayerOffset` is made for figures whose origin is a metre above the floor. That of the player's object
    // is on the floor.
    const Vector3 playerPosition = own.position + PlayerOffset - Vector3::Up();
    player->Transform().SetPosition(playerPosition);
    own.status = SeatStatus::RealPerson;
    PutChair(own);
    m_PlayerRoot = &player->Transform();

    SortSeats(playerPosition);
    m_tasks.push_back(StartTask(FillSeats(playerPosition)));
}

/// Sorts `_locations` by their distance from the local player. Updates `_locationIndices`, which has the new
/// index of each seat id.
void SeatsPool::SortSeats(Vector3 player) {
    for (Location& seat : _locations) seat.distance = Distance(seat.position, player);
    std::ranges::sort(_locations, {}, &Location::distance);
    _locationIndices.resize(_locations.size());
    for (size_t i = 0; i < _locations.size(); ++i) {
        const auto id = static_cast<size_t>(_locations[i].seatID.id);
        _locationIndices[id] = static_cast<int32_t>(i);
    }
}

/// Fills the near seats with figures and the distant ones with billboards. Then starts the tasks that keep
/// the audience moving and complete.
engine::Task<> SeatsPool::FillSeats(Vector3 player) {
    co_await PutRobots(/*named=*/true);
    co_await ReadSheets();
    co_await AddBillboards(player);
    InitComplete = true;
    m_tasks.push_back(StartTask(RefreshBillboards()));
    m_tasks.push_back(StartTask(RefillRobots()));
}

/// Puts simulated spectators on all free seats near the player.
engine::Task<> SeatsPool::PutRobots(bool named) {
    // Maximum number of new figures per frame. Limiting the time isn't enough: each figure does most of its
    // setup in the frame after it was created.
    constexpr int MaxFiguresPerFrame = 80;
    int newFigures = 0;
    for (size_t i = 0; i < NearCount(); ++i) {
        if (_locations[i].status != SeatStatus::None) continue;
        PutRobot(_locations[i], named);
        ++newFigures;
        if (newFigures % MaxFiguresPerFrame == 0 || FrameBudget::IsUsedUp()) co_await engine::NextFrame();
    }
}

/// Puts billboards of people on all distant seats. `player`: position of the local player, to whom they are
/// turned.
engine::Task<> SeatsPool::AddBillboards(Vector3 player) {
    for (const auto& pools : _billboardPools) {
        for (const auto& pool : pools) pool->SetPlayerPosition(player);
    }

    // Add each distant person to the pool that fits best.
    for (size_t i = NearCount(); i < _locations.size(); ++i) {
        Location& seat = _locations[i];
        // Skip the local player's own seat. It's only among the distant ones if `lod1Count`, the number of
        // near seats, is 0.
        if (seat.status != SeatStatus::None) continue;
        const auto seatMatrix = engine::Matrix::Compose(seat.position, seat.rotation, Vector3::One());
        seat.pool = GetClosestPool(seatMatrix);
        if (seat.pool) seat.quadIdx = seat.pool->AddUser(seatMatrix);
        if (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
    }

    // Show the pools.
    for (const auto& pools : _billboardPools) {
        for (const auto& pool : pools) {
            m_billboards.emplace_back(pool->BuildMesh());
            m_billboards.back()->SetParent(&Owner());
            if (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
        }
    }
}

/// Chooses the sprite sheet for the person on a distant seat, and returns its pool. The folder is random,
/// since each folder shows another person. From this folder, takes the sheet that best fits the direction
/// from which the player sees the seat.
BillboardPool* SeatsPool::GetClosestPool(const engine::Matrix& seatMatrix) {
    if (_billboardPools.empty()) return nullptr;
    const auto& pools = engine::Random::OneOf(_billboardPools);
    const auto mismatch = [&](const auto& pool) { return pool->ViewDistance(seatMatrix); };
    return std::ranges::min_element(pools, {}, mismatch)->get();
}

/// Returns the seat. If the id is unknown, logs an error and returns null.
const SeatsPool::Location* SeatsPool::Find(SeatId seat) const {
    const bool exists = seat.id >= 0 && static_cast<size_t>(seat.id) < _locationIndices.size();
    if (!exists) {
        engine::LogError("The seat {0} doesn't exist, or the seats aren't loaded yet", seat.id);
        return nullptr;
    }
    const int32_t index = _locationIndices[static_cast<size_t>(seat.id)];
    return &_locations[static_cast<size_t>(index)];
}

SeatAnswer SeatsPool::UserAdd(SceneObject* avatar, SeatId id) {
    Location* seat = Find(id);
    if (!avatar || !seat) return SeatAnswer::NoSeat;
    engine::LogInfo("##### Player Add 4  id:{0}", id.id);
    avatar->SetName(engine::Format("{0}_{1}", avatar->Name(), id.id));

    const auto index = static_cast<size_t>(seat - _locations.data());
    engine::LogInfo("##### Player Add 5  id:{0}", index);
    // The seats are sorted by distance, and only the nearest ones have figures. Hide an avatar that is
    // farther away. The caller must show it again when it gets another seat.
    const bool hasBillboard = index >= NearCount();
    if (hasBillboard) {
        avatar->SetActive(false);
        return SeatAnswer::TooFar;
    }
    if (seat->status == SeatStatus::RealPerson) {
        engine::LogInfo("##### seatID real persion:{0}", id.id);
        return SeatAnswer::Taken;
    }
    SeatUser(*avatar, *seat);
    return SeatAnswer::Seated;
}

/// Puts a user's avatar on a near seat, in place of the simulated spectator.
void SeatsPool::SeatUser(SceneObject& avatar, Location& seat) {
    if (seat.figure) seat.figure->Destroy();
    SitDown(avatar, seat);
    PutChair(seat);

    // Let the avatar sit. It has either precomputed animations or an Animator. Precomputed animations also
    // play while the Adam_Player_NPC is disabled, because another component, the ECS_GPUAnimator, plays them.
    if (const auto spectator = avatar.GetComponent<Adam_Player_NPC>()) {
        spectator->SetEnabled(false);
        spectator->PlayAnimation(SittingClip);
    }
    if (const auto animator = avatar.GetComponentBelow<engine::Animator>())
        animator->SetParameter("isSitdown", 1);

    seat.figure = &avatar;
    seat.status = SeatStatus::RealPerson;
    seat.templateIndex = -1;
}

void SeatsPool::UserDelete(SeatId id) {
    Location* seat = Find(id);
    if (!seat) return;
    if (id == m_ownSeat)
        return engine::LogError("Can't clear the seat {0}, because the local player sits there", id.id);

    // A user's avatar belongs to others, so only destroy simulated spectators.
    if (seat->status == SeatStatus::Robot && seat->figure) seat->figure->Destroy();
    seat->figure = nullptr;
    seat->status = SeatStatus::None;
    seat->templateIndex = -1;
}

SeatStatus SeatsPool::StatusOf(SeatId id) const {
    const Location* seat = Find(id);
    return seat ? seat->status : SeatStatus::None;
}

bool SeatsPool::IsVisible(SeatId id) const {
    const Location* seat = Find(id);
    return seat && seat->visible;
}

// --- Animation

void SeatsPool::SetUserState(SeatId id, int32_t animIdx) {
    // Find() would log an error if the seats aren't loaded yet.
    if (_locationIndices.empty()) return;
    const Location* seat = Find(id);
    if (!seat) return;
    if (seat->figure) {
        for (AniMapPlayer* player : seat->figure->GetComponentsBelow<AniMapPlayer>())
            player->PlayAnimation(animIdx, /*randomStart=*/false);
    } else if (seat->pool) {
        seat->pool->SetUserState(seat->quadIdx, animIdx);
    }
}

/// Keeps the distant people moving: once a second, starts an animation for some of them, chosen at random.
/// Never ends.
engine::Task<> SeatsPool::RefreshBillboards() {
    std::vector<SeatId> distantSeats;
    for (;;) {
        co_await engine::Seconds(1);
        distantSeats.clear();
        for (size_t i = NearCount(); i < _locations.size(); ++i) distantSeats.push_back(_locations[i].seatID);

        // The first four animations of a sprite sheet show people who sit.
        const int32_t animation = engine::Random::Range(0, 4);
        // Choose ten people for each millisecond that the last frame took: about 170 at 60 frames a second.
        const int people = static_cast<int>(engine::FrameTime() * 10000);
        for (int i = 0; i < people && !distantSeats.empty(); ++i) {
            // Take a random seat out of the list. Its order doesn't matter.
            std::swap(engine::Random::OneOf(distantSeats), distantSeats.back());
            SetUserState(distantSeats.back(), animation);
            distantSeats.pop_back();
        }
        for (const auto& pools : _billboardPools) {
            for (const auto& pool : pools) pool->RefreshMesh();
        }
    }
}

/// Every 20 seconds, puts simulated spectators on the seats that users have left. Never ends.
engine::Task<> SeatsPool::RefillRobots() {
    for (;;) {
        co_await engine::Seconds(20);
        co_await PutRobots(/*named=*/false);
    }
}

// --- Visibility

int32_t SeatsPool::ToInt(engine::Colour c) {
    // ToColor() sets the alpha to 0.5.
    const bool isOtherColour = c.a <= 0.45f || c.a >= 0.55f;
    if (isOtherColour) return -1;
    const auto byte = [](float part) { return static_cast<int32_t>(std::lround(part * 255)); };
    return byte(c.b) | byte(c.g) << 8 | byte(c.r) << 16;
}

engine::Colour SeatsPool::ToColor(uint32_t i) {
    const auto part = [&](int shift) { return static_cast<float>(i >> shift & 255) / 255; };
    return {part(16), part(8), part(0), 0.5f};
}

void SeatsPool::StartCulling() {
    const auto head = Telvo::VR::Player::Instance()->hmdTransform();
    const auto camera =
        head ? head->Owner().GetComponentBelow<engine::Camera>(/*withInactive=*/true) : nullptr;
    if (!camera || !boxMaterial)
        return engine::LogError(
            "Can't determine the visible seats: the camera or the material for the test is missing");

    // Render all directions, with a cube on each seat. The colour of a cube contains the index of its seat.
    const engine::CameraClear usualClear = std::exchange(camera->clear, engine::CameraClear::Colour);
    const uint32_t usualMask = std::exchange(camera->cullingMask, TestLayers);
    const std::vector<SceneObject*> cubes = CreateSeatCubes();
    constexpr int FaceSize = 1024;  // in pixels
    const auto surroundings = engine::Asset<engine::CubeTexture>::Make(FaceSize, "Seats");
    camera->RenderToCube(surroundings);
    camera->clear = usualClear;
    camera->cullingMask = usualMask;
    for (SceneObject* cube : cubes) cube->Destroy();

    for (int face = 0; face < 6; ++face) MarkVisibleSeats(*surroundings->ReadFace(face));
}

/// Creates a cube on each seat, in a colour that stands for the seat's index. StartCulling() renders the
/// cubes and finds these colours in the picture, which tells it the visible seats.
std::vector<SceneObject*> SeatsPool::CreateSeatCubes() const {
    constexpr float CubeSize = 0.8f;  // in metres
    std::vector<SceneObject*> cubes;
    const engine::Asset<engine::Mesh> box = engine::shapes::Cube();
    for (size_t i = 0; i < _locations.size(); ++i) {
        SceneObject* cube = SceneObject::Create("Seat");
        cube->SetLayer(CubeLayer);
        cube->Transform().SetPosition(_locations[i].position);
        cube->Transform().SetLocalScale(Vector3::One() * CubeSize);

        const auto renderer = cube->AddComponent<engine::MeshRenderer>();
        renderer->SetMesh(box);
        renderer->SetSharedMaterial(boxMaterial);
        engine::PropertyBlock block;
        block.SetColour("_SeatID", ToColor(static_cast<uint32_t>(i)));
        renderer->SetPropertyBlock(block);
        cubes.push_back(cube);
    }
    return cubes;
}

/// Marks the seats whose cubes can be seen in a picture. The colour of a cube contains the index of its seat.
void SeatsPool::MarkVisibleSeats(const engine::Texture& picture) {
    constexpr size_t PixelBytes = 4;
    const std::span<const std::byte> bytes = picture.Bytes();
    for (size_t i = 0; i + PixelBytes <= bytes.size(); i += PixelBytes) {
        const auto channel = [&](size_t k) { return static_cast<float>(bytes[i + k]) / 255; };
        const int32_t index = ToInt({channel(0), channel(1), channel(2), channel(3)});
        // ToInt() returns -1 for pixels that don't show a cube.
        const bool isSeat = index >= 0 && static_cast<size_t>(index) < _locations.size();
        if (isSeat) _locations[static_cast<size_t>(index)].visible = true;
    }
}
