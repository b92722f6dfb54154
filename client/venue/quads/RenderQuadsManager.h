#pragma once

#include <string>
#include <vector>

#include "client/effects/BrightnessSaturationAndContrast.h"
#include "client/venue/seats/CodeBook.h"
#include "client/venue/seats/RegionMapProcessor.h"
#include "engine/scene/SceneObject.h"

class RenderQuads;

/// Deals the seats of a stand among the RenderQuads of the scene, each of which draws people that are seen
/// from one height, and steps them. The scene object "Camera" is whose view counts.
class RenderQuadsManager : public engine::Component {
public:
    /// Of all pictures.
    float size = 0.5f;
    float render3DRange = 1;
    float brightness = 1, saturation = 1, contrast = 1;
    /// How far the crowd is seen.
    float ViewDis = 20;
    /// The space bar feeds the crowd test data. Off where users sit, who jump with that key.
    bool takesTestKey = true;
    bool working = false;
    /// Everybody has a seat.
    bool ifInited = false;
    RegionMapProcessor::RegionMapProcessor regionproc;

    /// The one whose scene began last; none when that is gone.
    static engine::Maybe<RenderQuadsManager> instance();

    /// With the seats of the text, or those in "params/seatlist", over the next frames.
    void Init(const std::string& seatdatastring = {});
    /// Everybody who should be there from the start can be seen.
    bool Filled() const;
    /// Of another code book.
    void SetDataFromString(const std::string& text);
    bool IfAddSeat(const RenderQuads& quads, int32_t seatID) const;
    void SetBs();
    void StopRendering() { working = false; }
    void UpdateViewDis();

    engine::Vector3 CameraPos() const;
    void SetCameraPos(engine::Vector3 position);
    engine::Transform* PlayerTrans() const { return m_playerTrans.Get(); }
    engine::Vector3 PlayerPos() const;
    float Render3DRange() const { return render3DRange; }
    /// None when somebody has given the stands a shorter list since.
    const stSeat* SeatOf(const animatorStatus& person) const {
        const auto id = static_cast<size_t>(person.seatId);
        return id < regionproc.seats.size() ? &regionproc.seats[id] : nullptr;
    }

    /// Fuller and emptier in turns, for trying things.
    void StartFeedTestData();
    void StopFeedTestData() { m_feeder.Stop(); }
    void FeedTestData();
    /// The same once, also where nobody has a seat yet.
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
    /// The quads that see people from one height.
    struct Group {
        CodeBook::OrientationAngle orientation;
        std::vector<engine::Ref<RenderQuads>> quads;
    };

    void InitRenderQuads();
    engine::Task<> ReadSeats(std::string seatdatastring);
    engine::Task<> DealSeats();
    engine::Task<> Feed();

    engine::Ref<engine::Camera> m_mainCamera;
    engine::Ref<engine::Transform> m_playerTrans;
    engine::Ref<BrightnessSaturationAndContrast> bs;
    std::vector<Group> renderQuadLst;
    engine::TaskHandle m_setup, m_feeder;
    /// What Init() got last.
    std::string m_seats;
    int test0 = 0;
};
