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

/// What becomes of somebody who wants a seat.
enum class SeatAnswer {
    Seated,
    /// Hidden: a picture sits there.
    TooFar,
    /// A real person has it.
    Taken,
    NoSeat
};

/// Fills the seats around the own player: full figures on the nearest, pictures on all others. Real people
/// take the figures' places, and figures theirs when they go. Seats are the lines of a file.
class SeatsPool : public engine::Component {
public:
    /// A seat in each line: x, y, z and the four numbers of its rotation.
    engine::Asset<engine::TextFile> seats;
    /// So many of the nearest seats get figures.
    int32_t lod1Count = 1000;
    /// Figures, of which each seat gets any.
    std::vector<engine::Asset<engine::Template>> animPrefabs;
    engine::Asset<engine::Template> chairPrefab;
    /// From a seat to where a figure stands.
    engine::Vector3 PlayerOffset;
    engine::Asset<engine::Material> boxMaterial;
    /// The sheets stand in so many folders, "atlas1" and on. A picture and its description have names that
    /// end with the same number.
    int32_t atlasNum = 6;

    /// Everybody is there.
    bool InitComplete = false;

    /// The own player sits down at once, and everybody else around within the next frames. Throws for a
    /// damaged file.
    void PlayerLogin(SeatNumber seat, engine::SceneObject* playerGo);

    // Before PlayerLogin these do nothing but say so.

    /// Somebody else's avatar sits down.
    SeatAnswer UserAdd(engine::SceneObject* avatar, SeatId seat);
    /// The seat is free; a figure comes within twenty seconds. The own player's stays taken.
    void UserDelete(SeatId seat);
    /// One of the sheets' animations. Figures have their clips in the same order.
    void SetUserState(SeatId seat, int32_t animIdx);

    engine::Transform* GetPlayerRoot() const { return m_PlayerRoot.Get(); }
    /// Finds out which seats can be seen from the player's head.
    void StartCulling();
    bool IsVisible(SeatId seat) const;
    SeatStatus StatusOf(SeatId seat) const;
    /// 0 before PlayerLogin.
    int32_t SeatCount() const { return static_cast<int32_t>(_seatsIdx.size()); }

    /// A seat's number as a colour that survives 8 bits, and back; -1 for any other colour.
    static int32_t ToInt(engine::Colour c);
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
        /// The figure that sits there, and its chair.
        engine::Ref<engine::SceneObject> animation, chair;
        /// Of somebody far away.
        BillboardPool* pool = nullptr;
        int32_t quadIdx = 0;
        bool visible = false;
        SeatStatus statu = SeatStatus::None;
        /// Which of the animPrefabs the figure is.
        int look = -1;
    };

    void Clear();
    void ReadSeats();
    engine::Task<> Fill(engine::Vector3 player);
    engine::Task<> PutRobots(bool named);
    engine::Task<> ReadSheets();
    engine::Task<> PutPictures(engine::Vector3 player);
    int ChooseLook(const Location& seat) const;
    /// None for an unknown number, which is logged.
    const Location* Find(SeatId seat) const;
    Location* Find(SeatId seat) { return const_cast<Location*>(std::as_const(*this).Find(seat)); }
    size_t NearCount() const;
    void SitDown(engine::SceneObject& figure, const Location& seat) const;
    void PutChair(Location& seat);
    void PutRobot(Location& seat, bool named);
    BillboardPool* GetClosestPool(const engine::Matrix& m);
    engine::Task<> RefreshBillboards();
    engine::Task<> RefillRobots();

    engine::Ref<engine::Transform> m_PlayerRoot;
    std::optional<SeatId> m_ownSeat;
    /// By distance from the player, once there is one.
    std::vector<Location> _locations;
    /// From a seat's number to its place in that list.
    std::vector<int32_t> _seatsIdx;
    /// By folder; of each one sheet is chosen for every seat.
    std::vector<std::vector<std::unique_ptr<BillboardPool>>> _randomBillBoardPools;
    std::vector<engine::Ref<engine::SceneObject>> m_crowd;
    std::vector<engine::TaskHandle> m_tasks;
};
