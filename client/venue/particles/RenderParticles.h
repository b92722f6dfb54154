#pragma once

#include <algorithm>
#include <vector>

#include "client/venue/particles/Triangles.h"
#include "client/venue/particles/WaveEffect.h"
#include "client/venue/seats/Seats.h"
#include "engine/scene/SceneObject.h"

namespace RegionMapProcessor {
class RegionMapProcessor;
}
class RenderParticlesManager;

/// Draws a block of the hall: one mesh, in which each person is a triangle with a picture on it.
///
/// People keep their seats. Their state shows in the quarter of the picture sheet, whose upper left one has
/// empty seats and whose lower left one has people, and in their size.
class RenderParticles : public engine::Component {
public:
    /// People in this block; fewer when it has fewer seats.
    int32_t num = 20;
    /// Cells of a quarter of the sheet.
    int32_t cols = 16, rows = 16;
    /// The region that the block shows.
    int32_t groupid = 0;
    /// Where the block stands.
    engine::Ref<engine::SceneObject> controlObj;
    /// 0 shows for ever what was there at the start.
    int32_t every_n_frame_update = 4;
    /// Updates in a cycle, after which everybody gets a new state.
    int32_t animationL = 80;
    float seatSpacing = 13;
    float seatSizeHeight = 1.92f, seatSizeForward = 0.44f, seatSizeHalfWidth = 0.47f;
    /// Nobody gets smaller than this, though all sway in size.
    float seatMinimalScaleFactor = 0.25f;
    /// The part of the size that is the same for all at the start.
    float seatResizeSineParameter = 0.5f;

    bool working = false;
    bool inwaveeffect = false;
    std::vector<animatorStatus> states;
    std::vector<PositionInfo> poses;
    /// What ReadActions() has read, line by line, and the length of the first line.
    std::vector<std::vector<int32_t>> actionsReq;
    std::vector<std::vector<float>> posesReq;
    int32_t stepN = 10;

    /// The seats' regions stay with their manager.
    void Init(RenderParticlesManager& manager, RegionMapProcessor::RegionMapProcessor& regionproc);
    /// Whoever should be there from the start is.
    bool Filled() const { return !working || every_n_frame_update == 0 || !ifFirstUpdateAction; }
    void StartWaveFront() { inwaveeffect = true; }
    void StopWaveFront() { inwaveeffect = false; }
    void StopRendering() { working = false; }

    /// For scripts that move people themselves: the tables "action" and "pos".
    void ReadActions();
    /// How much of a cycle is over.
    float PoseAnimator(int32_t progi, int32_t /*action*/, int32_t /*state*/) const {
        return static_cast<float>(progi) / static_cast<float>(std::max(animationL, 1));
    }

    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RenderParticles, (engine::Component),
                         (num, cols, rows, groupid, controlObj, every_n_frame_update, animationL, seatSpacing,
                          seatSizeHeight, seatSizeForward, seatSizeHalfWidth, seatMinimalScaleFactor,
                          seatResizeSineParameter),
                         (), ())

private:
    void SeatPeople();
    void FollowControl();
    void UpdateState();
    void StepPeople();
    void ShowPicture(size_t person);

    engine::Ref<RenderParticlesManager> m_manager;
    RegionMapProcessor::RegionMapProcessor* m_regions = nullptr;
    Triangles m_triangles;
    /// Of each person's number: one sine a frame is enough then.
    std::vector<float> sin_, cos_;
    WaveEffect waveeffect;
    int32_t frameCounter = 0;
    bool ifFirstUpdateAction = true;
};
