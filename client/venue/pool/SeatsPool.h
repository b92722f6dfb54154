#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "client/venue/pool/BillboardPool.h"
#include "client/venue/pool/SeatId.h"
#include "engine/assets/AssetKinds.h"
#include "engine/render/Material.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Scenes.h"

enum class SeatStatus { None = 0, Robot = 1, RealPerson = 2 };

/// Result of SeatsPool::UserAdd().
enum class SeatAnswer {
    Seated,
    /// The seat is too far away for figures and has a billboard. The avatar has been hidden, and the caller
    /// must show it again when it gets another seat.
    TooFar,
    /// The local player or another user already sits there.
    Taken,
    NoSeat
};

/// Fills the seats around the local player with spectators: animated figures on the nearest seats, billboards
/// on all others. An arriving user takes the place of the figure on a near seat. When the user leaves, a new
/// figure takes the seat.
class SeatsPool : public engine::Component {
public:
    /// List of seats, one per line: x, y, z, and the four numbers of the rotation as a quaternion, separated
    /// by commas.
    engine::Asset<engine::TextFile> seats;
    /// Number of seats that get animated figures: those nearest to the local player. All others get
    /// billboards.
    int32_t lod1Count = 1000;
    /// Templates for the figures. Each seat gets one at random, but neighbours get different ones if
    /// possible.
    std::vector<engine::Asset<engine::Template>> animPrefabs;
    engine::Asset<engine::Template> chairPrefab;
    /// Offset from a seat's position to that of the figure on it.
    engine::Vector3 PlayerOffset;
    engine::Asset<engine::Material> boxMaterial;
    /// Number of folders with sprite sheets: "atlas1", "atlas2" and so on. The names of a sheet's picture and
    /// of its description end with the same number.
    int32_t atlasNum = 6;

    /// Whether all seats have been filled.
    bool InitComplete = false;

    /// Seats the local player at once, and fills all other seats over the next frames. Throws an
    /// InvalidArgumentError if the list of seats is missing or invalid.
    void PlayerLogin(SeatNumber seat, engine::SceneObject* player);

    // Before PlayerLogin(), the next three functions do nothing, and the first two of them log an error.

    /// Seats the avatar of another user, in place of the simulated spectator on that seat.
    SeatAnswer UserAdd(engine::SceneObject* avatar, SeatId seat);
    /// Frees the seat of another user. If the seat is near the local player, a simulated spectator takes it
    /// within 20 seconds. The local player's own seat can't be freed.
    void UserDelete(SeatId seat);
    /// Plays an animation of the person on a seat, who can be an animated figure or a billboard. `animIdx` is
    /// the animation's index in the sprite sheets. Figures have their clips in the same order.
    void SetUserState(SeatId seat, int32_t animIdx);

    engine::Transform* GetPlayerRoot() const { return m_PlayerRoot.Get(); }
    /// Finds the seats that are visible from the player's head. IsVisible() returns true for all seats that
    /// any call has found since PlayerLogin().
    void StartCulling();
    bool IsVisible(SeatId seat) const;
    SeatStatus StatusOf(SeatId seat) const;
    /// Returns the number of seats; 0 before PlayerLogin().
    int32_t SeatCount() const { return static_cast<int32_t>(_locationIndices.size()); }

    /// Returns the number that ToColor() has encoded in a colour, or -1 for any other colour.
    static int32_t ToInt(engine::Colour c);
    /// Encodes a number of up to 24 bits in a colour that can be stored with 8 bits per channel.
    static engine::Colour ToColor(uint32_t i);

    void OnDestroyed() override { Clear(); }

    BOOST_DESCRIBE_CLASS(SeatsPool, (engine::Component),
                         (seats, lod1Count, animPrefabs, chairPrefab, PlayerOffset, boxMaterial, atlasNum),
                         (), ())

private:
    struct Location {
        SeatId seatID{0};
        engine::Vector3 position;
        engine::Quaternion rotation;
        float distance = 0;
        /// `figure`: the simulated spectator or the user's avatar on the seat. `chair`: the chair itself.
        engine::Ref<engine::SceneObject> figure, chair;
        /// Only for distant seats. `pool`: the pool that draws the person's billboard. `quadIdx`: the
        /// person's index in that pool.
        BillboardPool* pool = nullptr;
        int32_t quadIdx = 0;
        bool visible = false;
        SeatStatus status = SeatStatus::None;
        /// Index of the figure's template in `animPrefabs`, or -1 if no figure sits there.
        int templateIndex = -1;
    };

    void Clear();
    void ReadSeats();
    engine::Task<> FillSeats(engine::Vector3 player);
    engine::Task<> PutRobots(bool named);
    engine::Task<> ReadSheets();
    engine::Task<> AddBillboards(engine::Vector3 player);
    int ChooseTemplate(const Location& seat) const;
    void SortSeats(engine::Vector3 player);
    void SeatUser(engine::SceneObject& avatar, Location& seat);
    std::vector<engine::SceneObject*> CreateSeatCubes() const;
    void MarkVisibleSeats(const engine::Texture& picture);
    const Location* Find(SeatId seat) const;
    Location* Find(SeatId seat) { return const_cast<Location*>(std::as_const(*this).Find(seat)); }
    /// Returns the number of seats that have figures instead of billboards. They are the first ones in
    /// `_locations`.
    size_t NearCount() const;
    void SitDown(engine::SceneObject& figure, const Location& seat) const;
    void PutChair(Location& seat);
    void PutRobot(Location& seat, bool named);
    BillboardPool* GetClosestPool(const engine::Matrix& seatMatrix);
    engine::Task<> RefreshBillboards();
    engine::Task<> RefillRobots();

    engine::Ref<engine::Transform> m_PlayerRoot;
    std::optional<SeatId> m_ownSeat;
    /// All seats, sorted by their distance from the local player.
    std::vector<Location> _locations;
    /// Index in `_locations` for each SeatId.
    std::vector<int32_t> _locationIndices;
    /// Billboard pools, one for each sprite sheet, grouped by folder. Each distant seat gets a random folder,
    /// and from it the pool that fits the player's view best.
    std::vector<std::vector<std::unique_ptr<BillboardPool>>> _billboardPools;
    /// The objects that show the billboards.
    std::vector<engine::Ref<engine::SceneObject>> m_billboards;
    std::vector<engine::TaskHandle> m_tasks;
};
