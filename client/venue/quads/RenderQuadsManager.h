#pragma once

#include <span>
#include <string>
#include <vector>

#include "client/effects/BrightnessSaturationAndContrast.h"
#include "client/venue/seats/CodeBook.h"
#include "client/venue/seats/RegionMapProcessor.h"
#include "engine/scene/SceneObject.h"

class RenderQuads;

/// Distributes the seats of a grandstand among the RenderQuads in the scene, and updates these RenderQuads in
/// each fixed step. Each of them only gets seats of one kind: above the player, level with the player, or
/// below. Uses the camera on the scene object "Camera".
class RenderQuadsManager : public engine::Component {
public:
    /// Scale of all people.
    float size = 0.5f;
    float render3DRange = 1;
    float brightness = 1, saturation = 1, contrast = 1;
    /// Value for CodeBook::viewDistance, in metres. UpdateViewDis() sets it depending on the player's
    /// distance from the origin.
    float ViewDis = 20;
    /// Whether the space bar starts to feed test data to the crowd. Turn this off in spaces with users, who
    /// jump with that key.
    bool takesTestKey = true;
    /// Whether people are updated: from the first distribution of the seats until StopRendering().
    bool working = false;
    /// Whether the seats have been distributed.
    bool ifInited = false;
    RegionMapProcessor::RegionMapProcessor regionproc;

    /// Returns the manager that was started last, or null if it has been destroyed.
    static engine::Maybe<RenderQuadsManager> instance();

    /// Loads the seats and distributes them among the RenderQuads over the next frames. `seatList` contains
    /// the seats as JSON. If it's empty, loads them from the resource "params/seatlist".
    void Init(const std::string& seatList = {});
    /// Returns whether the initial audience is complete: false until all RenderQuads have seated people
    /// according to the first head counts.
    bool Filled() const;
    /// Replaces the data of the shared CodeBook, which describes the sprite sheets for crowds. If `text` is
    /// invalid, logs an error and keeps the old data.
    void SetDataFromString(const std::string& text);
    /// Returns whether the player sees the seat in the direction for which `quads` draws people: up, straight
    /// ahead or down.
    bool IfAddSeat(const RenderQuads& quads, int32_t seatID) const;
    void SetBs();
    void StopRendering() { working = false; }
    /// Sets `ViewDis` depending on the player's distance from the origin. Only downloaded modules call this.
    void UpdateViewDis();

    engine::Vector3 CameraPos() const;
    void SetCameraPos(engine::Vector3 position);
    engine::Transform* PlayerTrans() const { return m_playerTrans.Get(); }
    engine::Vector3 PlayerPos() const;
    float Render3DRange() const { return render3DRange; }
    /// Returns a person's seat, or null if it no longer exists. This happens when a script sets a shorter
    /// list of seats.
    const stSeat* SeatOf(const animatorStatus& person) const {
        const auto id = static_cast<size_t>(person.seatId);
        return id < regionproc.seats.size() ? &regionproc.seats[id] : nullptr;
    }

    /// For development: makes the crowd larger and smaller in turns, every eight seconds.
    void StartFeedTestData();
    void StopFeedTestData() { m_feeder.Stop(); }
    /// For development: makes the crowd larger or smaller, in turns, with each call.
    void FeedTestData();
    /// Distributes the seats if that hasn't been done, then calls FeedTestData().
    engine::Task<> TestProduction();

    void OnStarted() override;
    void OnEnabled() override;
    void OnFixedStep() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RenderQuadsManager, (engine::Component),
                         (size, render3DRange, brightness, saturation, contrast, ViewDis, takesTestKey), (),
                         ())

private:
    /// All RenderQuads with the same orientation.
    struct Group {
        CodeBook::OrientationAngle orientation;
        std::vector<engine::Ref<RenderQuads>> quads;
    };

    void InitRenderQuads();
    void AssignSeats(RenderQuads& quads, std::span<const int32_t> candidates);
    engine::Task<> ReadSeats(std::string seatList);
    engine::Task<> DistributeSeats();
    engine::Task<> RepeatTestProduction();

    engine::Ref<engine::Camera> m_mainCamera;
    engine::Ref<engine::Transform> m_playerTrans;
    engine::Ref<BrightnessSaturationAndContrast> m_colourEffect;
    /// All RenderQuads in the scene.
    std::vector<Group> m_groups;
    engine::TaskHandle m_setup, m_feeder;
    /// Argument of the latest Init() call.
    std::string m_seats;
    int m_testCalls = 0;
};
