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

    /// Finds the blocks and gives them their people over the next frames.
    void Init(const std::string& seatdatastring = {});
    /// Also before the seats are there: they hear of it then.
    void UpdateHeatMap(const std::vector<int32_t>& heatmap, const std::vector<int32_t>& actionmap);
    /// Everybody who should be there from the start can be seen.
    bool Filled() const;
    /// A wave runs through the audience, again and again.
    void StartWaveFront();
    void StopWaveFront();
    void StopRendering();
    /// Hands brightness, saturation and contrast to the screen effect.
    void SetBs();

    engine::Transform* PlayerTrans() const { return m_playerTrans.Get(); }
    engine::Vector3 CameraPos() const;
    void SetCameraPos(engine::Vector3 position);
    /// The pictures of all people.
    const engine::Asset<engine::Texture>& Sheet() const { return m_sheet; }
    /// A block goes. Without blocks nobody needs the seats any more.
    void Forget(const RenderParticles& block);
    float Render3DRange() const { return render3DRange; }

    /// Fuller and emptier in turns, for trying things.
    void TestHeatMap();
    engine::Task<> TestProduction();

    void OnStarted() override;
    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(RenderParticlesManager, (engine::Component),
                         (m_mainCamera, m_playerTrans, render3DRange, bs, brightness, saturation, contrast),
                         (), ())

private:
    engine::Task<> InitBlocks(std::string seatdatastring);

    std::vector<engine::Ref<RenderParticles>> renderParticlesList;
    engine::Asset<engine::Texture> m_sheet;
    engine::TaskHandle m_setup;
    /// What the world wants of seats that aren't there yet.
    std::vector<int32_t> m_heads, m_clapping;
    int test0 = 0;
};

/// Brings the head counts of the world's venue object to the manager beside it, and the wave that two
/// messages start and stop. Stays while scenes change, until the next venue brings another one.
class RenderParticlesManagerHandler : public engine::Component {
public:
    /// The world's variable with the head counts; see ReadHeadCounts().
    static constexpr auto HeatVariable = "npc.meeting.area_hot_msg";
    /// As the world had them last; empty before it has told any.
    const std::string& HeadCounts() const { return m_headCounts; }
    engine::Event<> onHeadCounts;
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
    std::string m_headCounts;
};
