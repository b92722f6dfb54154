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

/// Manages the audience of a hall. The seats are divided into blocks, and each RenderParticles in the scene
/// draws one of them.
class RenderParticlesManager : public engine::Component {
public:
    engine::Ref<engine::Camera> m_mainCamera;
    engine::Ref<engine::Transform> m_playerTrans;
    float render3DRange = 1;
    engine::Ref<BrightnessSaturationAndContrast> bs;
    float brightness = 1, saturation = 1, contrast = 1;

    /// Whether the manager has started, and StopRendering() hasn't been called.
    bool working = false;
    /// Whether Init() has set up all blocks.
    bool ifInited = false;
    RegionMapProcessor::RegionMapProcessor regionproc;

    /// Returns the manager that was initialised last, or null if it has been destroyed.
    static engine::Maybe<RenderParticlesManager> instance();

    /// Finds all RenderParticles in the scene and sets up their people over the next frames. `seatList` has
    /// no effect.
    void Init(const std::string& seatList = {});
    /// Sets how many people should be in each region of the hall (`heatmap`), and how many of them should
    /// clap (`actionmap`). If the seats haven't been loaded yet, this takes effect once they are.
    void UpdateHeatMap(const std::vector<int32_t>& heatmap, const std::vector<int32_t>& actionmap);
    /// Returns whether the initial audience is complete: false until all blocks have seated people according
    /// to the first head counts.
    bool Filled() const;
    /// Starts a wave that runs through the audience again and again, until StopWaveFront() is called.
    void StartWaveFront();
    void StopWaveFront();
    /// Stops all updates of the audience. The people stay visible, but don't move any more.
    void StopRendering();
    /// Passes `brightness`, `saturation` and `contrast` to the screen effect `bs`.
    void SetBs();

    engine::Transform* PlayerTrans() const { return m_playerTrans.Get(); }
    engine::Vector3 CameraPos() const;
    void SetCameraPos(engine::Vector3 position);
    /// Returns the sprite sheet for all people, or null if it hasn't been loaded.
    const engine::Asset<engine::Texture>& Sheet() const { return m_sheet; }
    /// Removes a block that is being destroyed. When no block is left, releases the seats as well.
    void RemoveBlock(const RenderParticles& block);
    float Render3DRange() const { return render3DRange; }

    /// For development: the first call makes the hall fuller, the next one emptier, and so on.
    void TestHeatMap();
    /// For development: calls TestHeatMap() every five seconds. Never ends.
    engine::Task<> TestProduction();

    void OnStarted() override;
    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(RenderParticlesManager, (engine::Component),
                         (m_mainCamera, m_playerTrans, render3DRange, bs, brightness, saturation, contrast),
                         (), ())

private:
    engine::Task<> InitBlocks(std::string seatList);
    engine::Task<> CreateSeats(std::string seatList);

    std::vector<engine::Ref<RenderParticles>> m_blocks;
    engine::Asset<engine::Texture> m_sheet;
    engine::TaskHandle m_setup;
    /// Arguments of the latest UpdateHeatMap() call. Used again once the seats have been loaded.
    std::vector<int32_t> m_peoplePerRegion, m_clappingPerRegion;
    int m_testCalls = 0;
};

/// Connects the RenderParticlesManager on the same object with the world server. The server sends the head
/// counts in a variable of the venue's NetworkObject, and this class passes them on. It also starts and stops
/// the wave in the audience when the messages `PlayWave` and `StopWave` are posted.
///
/// Survives scene changes, until the next venue creates another handler.
class RenderParticlesManagerHandler : public engine::Component {
public:
    /// Name of the NetworkObject's variable that contains the head counts. ReadHeadCounts() reads its text.
    static constexpr auto HeatVariable = "npc.meeting.area_hot_msg";
    /// Returns the last valid text of `HeatVariable`, or an empty string before the first one has arrived.
    const std::string& HeadCounts() const { return m_headCounts; }
    engine::Event<> onHeadCounts;
    /// Messages that start and stop the wave in the audience.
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
