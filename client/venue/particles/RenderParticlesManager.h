#pragma once

#include <string>
#include <vector>

#include "client/facade/NetworkObject.h"
#include "client/venue/seats/RegionMapProcessor.h"
#include "engine/render/Camera.h"
#include "engine/scene/MessageBus.h"
#include "engine/scene/SceneObject.h"

class BrightnessSaturationAndContrast;
class RenderParticles;

/// The audience of a whole hall, one block of seats for each RenderParticles of the scene.
class RenderParticlesManager : public engine::Component {
public:
    engine::Ref<engine::Camera> m_mainCamera;
    engine::Ref<engine::Transform> m_playerTrans;
    float render3DRange = 1;
    engine::Ref<BrightnessSaturationAndContrast> bs;
    float brightness = 1, saturation = 1, contrast = 1;

    bool working = false;
    /// All blocks are ready.
    bool ifInited = false;
    RegionMapProcessor::RegionMapProcessor regionproc;

    /// The one that was initialised last; none when it is gone.
    static engine::Maybe<RenderParticlesManager> instance();

    /// Finds the blocks and gives them their people, one block a frame.
    void Init(const std::string& seatdatastring = {});
    void UpdateHeatMap(const std::vector<int32_t>& heatmap, const std::vector<int32_t>& actionmap);
    /// A wave runs through the audience, again and again.
    void StartWaveFront();
    void StopWaveFront();
    void StopRendering();
    /// Hands brightness, saturation and contrast to the screen effect.
    void SetBs();

    engine::Transform* PlayerTrans() const { return m_playerTrans.Get(); }
    engine::Vector3 CameraPos() const;
    void SetCameraPos(engine::Vector3 position);
    float Render3DRange() const { return render3DRange; }

    /// Fuller and emptier in turns, for trying things.
    void TestHeatMap();
    engine::Task<> TestProduction();

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(RenderParticlesManager, (engine::Component),
                         (m_mainCamera, m_playerTrans, render3DRange, bs, brightness, saturation, contrast),
                         (), ())

private:
    engine::Task<> InitBlocks();

    /// Some may be gone with their scene.
    std::vector<engine::Ref<RenderParticles>> renderParticlesList;
    int test0 = 0;
};

/// Brings the head counts of the world's venue object to the manager beside it, and the wave that two
/// messages start and stop. Stays while scenes change, until the next venue brings another one.
class RenderParticlesManagerHandler : public engine::Component {
public:
    /// The world's variable with the head counts; see ReadHeadCounts().
    static constexpr auto HeatVariable = "npc.meeting.area_hot_msg";
    /// Begin and end the wave around the stands.
    static constexpr engine::Topic<> PlayWave{"newconference_playwave"}, StopWave{"newconference_stopwave"};

    void OnCreated() override;
    void OnDestroyed() override;

    void OnReceiveVarPool(const Telvo::VR::Vask::NetworkObject::CoreObject::VarPoolRecord& data,
                          uint64_t timeStamp);

    BOOST_DESCRIBE_CLASS(RenderParticlesManagerHandler, (engine::Component), (), (), ())

private:
    void NewConferencePlayWave();
    void NewConferenceStopWave();

    engine::Subscription m_variables;
};
