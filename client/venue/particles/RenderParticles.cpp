#include "client/venue/particles/RenderParticles.h"

#include <algorithm>
#include <cmath>

#include "client/venue/ForEachPart.h"
#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/seats/CustomSeats.h"
#include "engine/assets/AssetKinds.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/scene/Application.h"

namespace {

/// Number of seats in each row of a block.
constexpr int HallColumns = 46;

/// Returns the column of the sprite sheet for the person on seat number `seat` of a row: 0 in the middle of
/// the row, the last column at both ends. So people can look as they do from the stage: seen from the front
/// in the middle, and more from the side towards the ends.
int SheetColumn(int seat, int columns) {
    const float middle = (HallColumns - 1) * 0.5f;
    return static_cast<int>(std::abs(static_cast<float>(seat) - middle) * static_cast<float>(columns - 1) /
                            middle);
}

/// Sets picture and size of a person who is just coming or leaving, and does nothing for all others. In the
/// first update, everybody who is already seated counts as coming.
void UpdateLook(animatorStatus& status, PositionInfo& pose, bool isFirstUpdate) {
    // The rows of the sheet's quarters: the upper one has pictures of empty seats, the lower one pictures of
    // people.
    constexpr int32_t EmptySeats = 0, People = 1;

    const bool comes =
        status.curState == HumanState::Enter || (isFirstUpdate && status.curState != HumanState::Empty);
    // `f1` is the person's scale, `f2` how strongly they grow and shrink as they sway.
    if (comes) {
        pose.f1 = 1.5f;
        pose.f2 = 1.35f;
        status.hstate = 0;
        status.vstate = People;
    } else if (status.curState == HumanState::GoOut) {
        pose.f1 = 1.0f;
        pose.f2 = 0.8f;
        status.hstate = 0;
        status.vstate = EmptySeats;
    }
}

/// Reads a table with a line for each row, and spaces between its cells. Appends its rows to `rows`.
/// `readCell` converts the text of a cell. Logs an error if the table is missing; `owner` is the object that
/// needs it.
template <typename T>
void ReadTable(const char* name, const engine::SceneObject& owner, std::vector<std::vector<T>>& rows,
               T (*readCell)(std::string_view)) {
    const auto table = engine::Resources::Load<engine::TextFile>(name);
    if (!table) {
        engine::LogError("The table \"{1}\" with the animations of {0} is missing", owner.Name(), name);
        return;
    }
    ForEachPart(engine::Trim(table->Text()), '\n', [&](std::string_view line) {
        std::vector<T>& row = rows.emplace_back();
        ForEachPart(engine::Trim(line), ' ', [&](std::string_view text) { row.push_back(readCell(text)); });
    });
}

int32_t ReadAction(std::string_view text) { return engine::ParseInteger<int32_t>(text).value_or(0); }

float ReadPosition(std::string_view text) {
    // Add a random offset, so that people don't stand in exactly the same places.
    return 10 * engine::ParseFloat(text).value_or(0) + engine::Random::Range(-1.0f, 1.0f);
}

}  // namespace

void RenderParticles::Init(RenderParticlesManager& manager,
                           RegionMapProcessor::RegionMapProcessor& regionproc) {
    const auto renderer = GetComponent<engine::Renderer>();
    if (!renderer)
        return engine::LogError("{0} has no renderer, so its spectators aren't shown", Owner().Name());
    m_manager = &manager;
    m_regions = &regionproc;
    m_isFirstUpdate = true;
    // Start at a different count in each block, so that the blocks don't all update in the same frame.
    frameCounter = std::max(groupid, 0);
    SeatPeople();

    m_crowdMesh = CrowdMesh(*renderer, manager.Sheet(), states.size());
    const CrowdMesh::Form form{seatSizeHeight, seatSizeForward, seatSizeHalfWidth};
    for (size_t k = 0; k < states.size(); ++k) {
        const float growth = seatResizeSineParameter + m_indexSines[k] * (1 - seatResizeSineParameter);
        const float scale = std::max(seatMinimalScaleFactor, poses[k].sizeScaleParameter * growth);
        m_crowdMesh.Place(k, poses[k].initPos, scale, form);
        ShowPicture(k);
    }
    m_crowdMesh.Apply();
    FollowControlObject();
    working = true;
}

void RenderParticles::SeatPeople() {
    const int seats = static_cast<int>(m_regions->GetSeats(groupid).size());
    if (num > seats)
        engine::LogError("Region {0} has only {1} seats for {2} spectators", groupid, seats, num);
    const auto people = static_cast<size_t>(std::clamp(num, 0, seats));
    states.assign(people, {});
    poses.assign(people, {});
    m_indexSines.resize(people);
    m_indexCosines.resize(people);
    for (size_t k = 0; k < people; ++k) {
        // The seats of a region are in random order, so the people are spread over the whole block.
        SeatPerson(k, *m_regions->GetASeat(groupid, static_cast<int>(k)));
        m_indexSines[k] = std::sin(static_cast<float>(k));
        m_indexCosines[k] = std::cos(static_cast<float>(k));
    }
}

void RenderParticles::SeatPerson(size_t person, const stSeat& seat) {
    PositionInfo& pose = poses[person];
    pose.initi = seat.i;
    pose.initj = seat.j;
    // Each row is shifted sideways by a different distance.
    const float shift = 200 * std::sin(10.1f * static_cast<float>(seat.j));
    const float x = (static_cast<float>(seat.i) + 0.5f) * seatSpacing - CustomSeats::HalfBlockWidth + shift;
    const float y = (static_cast<float>(seat.j) + 0.5f) * seatSpacing - CustomSeats::HalfBlockWidth;
    pose.initPos = CustomSeats::mapSeatToCurveSpace(x, y);
    pose.currPos = pose.realtimePos = pose.targetPos = seat.pos;
    pose.sizeScaleParameter = engine::Random::Range(0.0f, 1.0f);
    pose.f1 = pose.f2 = 1;

    animatorStatus& status = states[person];
    status.seatId = seat.id;
    // Each row of the sprite sheet shows another person.
    const int sheetRow = engine::Random::Range(0, rows);
    status.initSpriteIndex = SheetColumn(seat.i, cols) + cols * sheetRow;
    // Each block starts at another frame, so that people don't get their next states everywhere at once.
    status.progi = std::max(groupid, 0) % std::max(animationL, 1);
}

void RenderParticles::ShowPicture(size_t person) {
    const animatorStatus& status = states[person];
    // `hstate` and `vstate` are the column and the row of the sheet's quarter to use. Each quarter has `cols`
    // by `rows` cells.
    const float width = 0.5f / static_cast<float>(cols), height = 0.5f / static_cast<float>(rows);
    const float left =
        static_cast<float>(status.hstate) * 0.5f + width * static_cast<float>(status.initSpriteIndex % cols);
    const float top = 1 - static_cast<float>(status.vstate) * 0.5f -
                      height * static_cast<float>(status.initSpriteIndex / cols);
    m_crowdMesh.SetCell(person, left, top - height, width, height);
}

void RenderParticles::FollowControlObject() {
    if (!controlObj) return;
    const engine::Transform& control = controlObj->Transform();
    Transform().SetPositionAndRotation(control.Position(), control.Rotation());
    Transform().SetLocalScale(control.LocalScale());
}

void RenderParticles::OnDestroyed() {
    if (m_manager) m_manager->RemoveBlock(*this);
}

void RenderParticles::ReadActions() {
    ReadTable("action", Owner(), actionsReq, &ReadAction);
    ReadTable("pos", Owner(), posesReq, &ReadPosition);
    if (!actionsReq.empty()) stepN = static_cast<int32_t>(actionsReq.front().size());
}

void RenderParticles::OnFrame() {
    if (!working) return;
    // The seats belong to the manager. If it has been destroyed, they are gone, too.
    if (!m_manager) {
        StopRendering();
        return;
    }

    const bool peopleStayTheSame = every_n_frame_update == 0;
    if (peopleStayTheSame)
        FollowControlObject();
    else if (frameCounter % every_n_frame_update == 0)
        UpdateState();
    frameCounter = (frameCounter + 1) % 1000;
}

/// Gives the next state to everybody whose animation cycle begins.
void RenderParticles::UpdatePeople() {
    // Before the first head counts, it isn't known who should be there.
    if (!m_regions->HasHeatMap()) return;

    for (size_t k = 0; k < states.size(); ++k) {
        const bool getsNextState = states[k].progi == 0 || m_isFirstUpdate;
        if (!getsNextState) continue;

        const int32_t previousQuarter = states[k].vstate;
        m_regions->updateAction(states[k], poses[k], m_isFirstUpdate);
        UpdateLook(states[k], poses[k], m_isFirstUpdate);
        if (states[k].vstate != previousQuarter) ShowPicture(k);
    }
    m_isFirstUpdate = false;
}

void RenderParticles::UpdateState() {
    UpdatePeople();

    const double time = engine::Now();
    const auto sine = static_cast<float>(std::sin(time)), cosine = static_cast<float>(std::cos(time));
    const CrowdMesh::Form form{seatSizeHeight, seatSizeForward, seatSizeHalfWidth};
    // GetOffset() sets this to false if the wave is at somebody's seat.
    bool hasWavePassed = true;
    for (size_t k = 0; k < states.size(); ++k) {
        const PositionInfo& pose = poses[k];
        // This is sin(time + k).
        const float sway = sine * m_indexCosines[k] + cosine * m_indexSines[k];
        const float scale =
            pose.f1 * std::max(seatMinimalScaleFactor, pose.sizeScaleParameter * pose.f2 * sway);
        const int rise = inwaveeffect ? waveeffect.GetOffset(pose.initPos, hasWavePassed) : 0;
        m_crowdMesh.Place(k, pose.initPos, scale, form, static_cast<float>(rise));
        states[k].progi = (states[k].progi + 1) % std::max(animationL, 1);
    }
    if (inwaveeffect) waveeffect.UpdateState(hasWavePassed);

    m_crowdMesh.Apply();
    FollowControlObject();
}
