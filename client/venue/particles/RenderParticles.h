#pragma once

#include <algorithm>
#include <vector>

#include "client/venue/particles/CrowdMesh.h"
#include "client/venue/particles/WaveEffect.h"
#include "client/venue/seats/Seats.h"
#include "engine/scene/SceneObject.h"

namespace RegionMapProcessor {
class RegionMapProcessor;
}
class RenderParticlesManager;

/// Draws one block of a hall's audience as a single mesh, with a textured triangle for each person.
///
/// Each person has a fixed seat. Their HumanState decides how large they are, and which quarter of the sprite
/// sheet is used: the upper left one has pictures of empty seats, the lower left one pictures of people.
class RenderParticles : public engine::Component {
public:
    /// Number of people in this block. Limited to the number of seats in the block.
    int32_t num = 20;
    /// Columns and rows of cells in each quarter of the sprite sheet.
    int32_t cols = 16, rows = 16;
    /// Index of the region whose seats this block shows.
    int32_t groupid = 0;
    /// Object whose position, rotation and scale this block copies.
    engine::Ref<engine::SceneObject> controlObj;
    /// Number of frames between two updates. 0 means no updates: people stay as they were at the start.
    int32_t every_n_frame_update = 4;
    /// Length of an animation cycle, in updates. People can only change their state between two cycles.
    int32_t animationL = 80;
    float seatSpacing = 13;
    float seatSizeHeight = 1.92f, seatSizeForward = 0.44f, seatSizeHalfWidth = 0.47f;
    /// Minimum scale of a person. People grow and shrink a little as they sway.
    float seatMinimalScaleFactor = 0.25f;
    /// A person's initial size is multiplied by p + (1 - p) * sin(index), where p is this value (0 to 1).
    float seatResizeSineParameter = 0.5f;

    bool working = false;
    bool inwaveeffect = false;
    std::vector<animatorStatus> states;
    std::vector<PositionInfo> poses;
    /// ReadActions() sets the next three members. `actionsReq` and `posesReq`: the numbers in the tables
    /// "action" and "pos", line by line. `stepN`: how many numbers the first line of "action" has.
    std::vector<std::vector<int32_t>> actionsReq;
    std::vector<std::vector<float>> posesReq;
    int32_t stepN = 10;

    /// Seats the people and starts to draw them. Keeps a pointer to `regionproc`, which must belong to
    /// `manager`.
    void Init(RenderParticlesManager& manager, RegionMapProcessor::RegionMapProcessor& regionproc);
    /// Returns whether the initial audience is complete: false until people have been seated according to the
    /// first head counts. Always true if the block isn't drawn or never updated.
    bool Filled() const { return !working || every_n_frame_update == 0 || !m_isFirstUpdate; }
    void StartWaveFront() { inwaveeffect = true; }
    void StopWaveFront() { inwaveeffect = false; }
    void StopRendering() { working = false; }

    /// Loads the tables "action" and "pos" into `actionsReq` and `posesReq`, for scripts that move people
    /// themselves.
    void ReadActions();
    /// Returns how much of the animation cycle is over at frame `progi`, from 0 to 1.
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
    void SeatPerson(size_t person, const stSeat& seat);
    void FollowControlObject();
    void UpdateState();
    void UpdatePeople();
    void ShowPicture(size_t person);

    engine::Ref<RenderParticlesManager> m_manager;
    RegionMapProcessor::RegionMapProcessor* m_regions = nullptr;
    CrowdMesh m_crowdMesh;
    /// Sine and cosine of each person's index. With these, an update can calculate sin(time + index) for
    /// everybody from a single sine and cosine of the time.
    std::vector<float> m_indexSines, m_indexCosines;
    WaveEffect waveeffect;
    int32_t frameCounter = 0;
    bool m_isFirstUpdate = true;
};
