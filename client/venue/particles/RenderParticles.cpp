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

/// Sets picture and size of a person who is just coming or leaving, and does nothing for all others.
void UpdateLook(animatorStatus& status, PositionInfo& pose, bool isFirstUpdate) {
    // `hstate` and `vstate` are the column and the row of the sheet's quarter to use. The upper left quarter
    // has pictures of empty seats, the lower left one pictures of people.
    constexpr int32_t LeftColumn = 0, EmptySeatsRow = 0, PeopleRow = 1;

    // In the first update, people are seated at once, without the state `Enter`.
    const bool comes =
        status.curState == HumanState::Enter || (isFirstUpdate && status.curState != HumanState::Empty);
    // `f1` is the person's scale, `f2` how strongly they grow and shrink as they sway.
    if (comes) {
        pose.f1 = 1.5f;
        pose.f2 = 1.35f;
        status.hstate = LeftColumn;
        status.vstate = PeopleRow;
    } else if (status.curState == HumanState::GoOut) {
        // This crowd doesn't draw people on their way, so the empty seat appears at once.
        pose.f1 = 1.0f;
        pose.f2 = 0.8f;
        status.hstate = LeftColumn;
        status.vstate = EmptySeatsRow;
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

    // Draw everybody once, each in another size. Afterwards, UpdateState() changes size and picture.
    m_crowdMesh = CrowdMesh(*renderer, manager.Sheet(), states.size());
    const CrowdMesh::TriangleSize triangle{seatSizeHeight, seatSizeForward, seatSizeHalfWidth};
    for (size_t k = 0; k < states.size(); ++k) {
        const float growth = seatResizeSineParameter + m_indexSines[k] * (1 - seatResizeSineParameter);
        const float scale = std::max(seatMinimalScaleFactor, poses[k].sizeScaleParameter * growth);
        m_crowdMesh.Place(k, poses[k].initPos, scale, triangle);
        ShowPicture(k);
    }
    m_crowdMesh.Apply();
    FollowControlObject();
    working = true;
}

/// Gives `num` people a seat in this block, or as many as there are seats.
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
        // UpdateState() calculates from these how a person sways, each at another time.
        m_indexSines[k] = std::sin(static_cast<float>(k));
        m_indexCosines[k] = std::cos(static_cast<float>(k));
    }
}

/// Puts a person on a seat, with a random size and look.
void RenderParticles::SeatPerson(size_t person, const stSeat& seat) {
    PositionInfo& pose = poses[person];
    pose.initi = seat.i;
    pose.initj = seat.j;
    // Calculate the seat's position in the same way as CustomSeats::generateSeatsNewConference(): first in a
    // flat layout, in which each row is shifted sideways by a different distance, then in the curved hall.
    const float shift = 200 * std::sin(10.1f * static_cast<float>(seat.j));
    const float x = (static_cast<float>(seat.i) + 0.5f) * seatSpacing - CustomSeats::HalfBlockWidth + shift;
    const float y = (static_cast<float>(seat.j) + 0.5f) * seatSpacing - CustomSeats::HalfBlockWidth;
    pose.initPos = CustomSeats::mapSeatToCurveSpace(x, y);
    // People are always drawn at `initPos`. Only RegionMapProcessor uses the other positions.
    pose.currPos = pose.realtimePos = pose.targetPos = seat.pos;
    pose.sizeScaleParameter = engine::Random::Range(0.0f, 1.0f);
    // UpdateLook() changes these two factors of the person's size later.
    pose.f1 = pose.f2 = 1;

    animatorStatus& status = states[person];
    status.seatId = seat.id;
    // The picture's row in the sprite sheet is random, so that neighbours look different.
    const int sheetRow = engine::Random::Range(0, rows);
    status.initSpriteIndex = SheetColumn(seat.i, cols) + cols * sheetRow;
    // `progi` is the frame of the person's animation cycle. Start each block at another frame, so that people
    // don't come and leave everywhere at once.
    status.progi = std::max(groupid, 0) % std::max(animationL, 1);
}

/// Shows the person's picture or, if they aren't there, that of an empty seat.
void RenderParticles::ShowPicture(size_t person) {
    const animatorStatus& status = states[person];
    // `hstate` and `vstate` are the column and the row of the sheet's quarter to use. Each quarter has `cols`
    // by `rows` cells.
    const float width = 0.5f / static_cast<float>(cols), height = 0.5f / static_cast<float>(rows);
    const auto column = static_cast<float>(status.initSpriteIndex % cols),
               row = static_cast<float>(status.initSpriteIndex / cols);
    const float left = static_cast<float>(status.hstate) * 0.5f + width * column;
    const float top = 1 - static_cast<float>(status.vstate) * 0.5f - height * row;
    m_crowdMesh.SetCell(person, left, top - height, width, height);
}

/// Moves this block to its place in the hall, which the scene object `controlObj` marks. Copies the position,
/// rotation and scale of that object.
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

/// Updates the people in every n-th frame.
void RenderParticles::OnFrame() {
    if (!working) return;
    // The seats belong to the manager. If it has been destroyed, they are gone, too.
    if (!m_manager) {
        StopRendering();
        return;
    }

    // With the setting 0, people are never updated, but the whole block can still move.
    const bool peopleStayTheSame = every_n_frame_update == 0;
    if (peopleStayTheSame)
        FollowControlObject();
    else if (frameCounter % every_n_frame_update == 0)
        UpdateState();
    // Go back to 0 after 1000 frames, so that the counter never overflows.
    frameCounter = (frameCounter + 1) % 1000;
}

/// Lets people come, leave, clap or stay, as the head counts require. It's a person's turn when their
/// animation cycle begins. In the first update, it's everybody's turn.
void RenderParticles::UpdatePeople() {
    // Before the first head counts, it isn't known who should be there.
    if (!m_regions->HasHeatMap()) return;

    for (size_t k = 0; k < states.size(); ++k) {
        // `progi` is the current frame of the person's animation cycle.
        const bool isTheirTurn = states[k].progi == 0 || m_isFirstUpdate;
        if (!isTheirTurn) continue;

        // `vstate` selects the person's picture or that of an empty seat.
        const int32_t previousPicture = states[k].vstate;
        m_regions->updateAction(states[k], poses[k], m_isFirstUpdate);
        UpdateLook(states[k], poses[k], m_isFirstUpdate);
        if (states[k].vstate != previousPicture) ShowPicture(k);
    }
    m_isFirstUpdate = false;
}

/// Updates who is there, how large everybody is, and whom the wave lifts.
void RenderParticles::UpdateState() {
    UpdatePeople();

    const double time = engine::Now();
    const auto sine = static_cast<float>(std::sin(time)), cosine = static_cast<float>(std::cos(time));
    const CrowdMesh::TriangleSize triangle{seatSizeHeight, seatSizeForward, seatSizeHalfWidth};
    const int32_t framesPerCycle = std::max(animationL, 1);
    // GetOffset() sets this to false if the wave is at somebody's seat.
    bool hasWavePassed = true;
    for (size_t k = 0; k < states.size(); ++k) {
        const PositionInfo& pose = poses[k];
        // This is sin(time + k): people grow and shrink, each at another time.
        const float sway = sine * m_indexCosines[k] + cosine * m_indexSines[k];
        // `f1` is the person's scale, `f2` how strongly they grow and shrink. UpdateLook() sets both.
        const float scale =
            pose.f1 * std::max(seatMinimalScaleFactor, pose.sizeScaleParameter * pose.f2 * sway);
        const int rise = inwaveeffect ? waveeffect.GetOffset(pose.initPos, hasWavePassed) : 0;
        m_crowdMesh.Place(k, pose.initPos, scale, triangle, static_cast<float>(rise));
        states[k].progi = (states[k].progi + 1) % framesPerCycle;
    }
    if (inwaveeffect) waveeffect.UpdateState(hasWavePassed);

    m_crowdMesh.Apply();
    FollowControlObject();
}
