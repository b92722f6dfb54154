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
void UpdateLook(animatorStatus& status, PositionInfo& pose, bool first) {
    const bool comes =
        status.curState == HumanState::Enter || (first && status.curState != HumanState::Empty);
    if (!comes && status.curState != HumanState::GoOut) return;
    pose.f1 = comes ? 1.5f : 1.0f;
    pose.f2 = comes ? 1.35f : 0.8f;
    status.hstate = 0;
    status.vstate = comes ? 1 : 0;
}

}  // namespace

void RenderParticles::Init(RenderParticlesManager& manager,
                           RegionMapProcessor::RegionMapProcessor& regionproc) {
    const auto renderer = GetComponent<engine::Renderer>();
    if (!renderer)
        return engine::LogError("{0} has no renderer, so its spectators aren't shown", Owner().Name());
    m_manager = &manager;
    m_regions = &regionproc;
    ifFirstUpdateAction = true;
    // Start at a different count in each block, so that the blocks don't all update in the same frame.
    frameCounter = std::max(groupid, 0);
    SeatPeople();

    m_crowdMesh = CrowdMesh(*renderer, manager.Sheet(), states.size());
    for (size_t k = 0; k < states.size(); ++k) {
        const float size =
            poses[k].sizeScaleParameter * (seatResizeSineParameter + sin_[k] * (1 - seatResizeSineParameter));
        m_crowdMesh.Place(k, poses[k].initPos, std::max(seatMinimalScaleFactor, size),
                          {seatSizeHeight, seatSizeForward, seatSizeHalfWidth});
        ShowPicture(k);
    }
    m_crowdMesh.Apply();
    CopyControlTransform();
    working = true;
}

void RenderParticles::SeatPeople() {
    const int seats = static_cast<int>(m_regions->GetSeats(groupid).size());
    if (num > seats)
        engine::LogError("Region {0} has only {1} seats for {2} spectators", groupid, seats, num);
    const auto people = static_cast<size_t>(std::clamp(num, 0, seats));
    states.assign(people, {});
    poses.assign(people, {});
    sin_.resize(people);
    cos_.resize(people);
    for (size_t k = 0; k < people; ++k) {
        const stSeat& seat = *m_regions->GetASeat(groupid, static_cast<int>(k));
        PositionInfo& pose = poses[k];
        pose.initi = seat.i;
        pose.initj = seat.j;
        const float shift = 200 * std::sin(10.1f * static_cast<float>(seat.j));
        pose.initPos =
            CustomSeats::mapSeatToCurveSpace((static_cast<float>(seat.i) + 0.5f) * seatSpacing - 299 + shift,
                                             (static_cast<float>(seat.j) + 0.5f) * seatSpacing - 299);
        pose.currPos = pose.realtimePos = pose.targetPos = seat.pos;
        pose.sizeScaleParameter = engine::Random::Range(0.0f, 1.0f);
        pose.f1 = pose.f2 = 1;
        states[k].initSpriteIndex = SheetColumn(seat.i, cols) + cols * engine::Random::Range(0, rows);
        states[k].seatId = seat.id;
        states[k].progi = std::max(groupid, 0) % std::max(animationL, 1);
        sin_[k] = std::sin(static_cast<float>(k));
        cos_[k] = std::cos(static_cast<float>(k));
    }
}

void RenderParticles::ShowPicture(size_t person) {
    const animatorStatus& status = states[person];
    const float width = 0.5f / static_cast<float>(cols), height = 0.5f / static_cast<float>(rows);
    const float left =
        static_cast<float>(status.hstate) * 0.5f + width * static_cast<float>(status.initSpriteIndex % cols);
    const float top = 1 - static_cast<float>(status.vstate) * 0.5f -
                      height * static_cast<float>(status.initSpriteIndex / cols);
    m_crowdMesh.SetCell(person, left, top - height, width, height);
}

void RenderParticles::CopyControlTransform() {
    if (!controlObj) return;
    const engine::Transform& place = controlObj->Transform();
    Transform().SetPositionAndRotation(place.Position(), place.Rotation());
    Transform().SetLocalScale(place.LocalScale());
}

void RenderParticles::OnDestroyed() {
    if (m_manager) m_manager->RemoveBlock(*this);
}

void RenderParticles::ReadActions() {
    const auto rowsOf = [this]<typename T>(const char* name, std::vector<std::vector<T>>& rows, auto&& cell) {
        const auto table = engine::Resources::Load<engine::TextFile>(name);
        if (!table)
            return engine::LogError("The table \"{1}\" with the animations of {0} is missing", Owner().Name(),
                                    name);
        ForEachPart(engine::Trim(table->Text()), '\n', [&](std::string_view line) {
            ForEachPart(engine::Trim(line), ' ', [&, &row = rows.emplace_back()](std::string_view text) {
                row.push_back(cell(text));
            });
        });
    };
    rowsOf("action", actionsReq,
           [](std::string_view text) { return engine::ParseInteger<int32_t>(text).value_or(0); });
    // Add a random offset, so that people don't stand in exactly the same places.
    rowsOf("pos", posesReq, [](std::string_view text) {
        return 10 * engine::ParseFloat(text).value_or(0) + engine::Random::Range(-1.0f, 1.0f);
    });
    if (!actionsReq.empty()) stepN = static_cast<int32_t>(actionsReq.front().size());
}

void RenderParticles::OnFrame() {
    if (!working) return;
    if (!m_manager) return StopRendering();
    if (every_n_frame_update == 0)
        CopyControlTransform();
    else if (frameCounter % every_n_frame_update == 0)
        UpdateState();
    frameCounter = (frameCounter + 1) % 1000;
}

void RenderParticles::UpdatePeople() {
    if (!m_regions->HasHeatMap()) return;
    for (size_t k = 0; k < states.size(); ++k) {
        if (states[k].progi != 0 && !ifFirstUpdateAction) continue;
        const int32_t before = states[k].vstate;
        m_regions->updateAction(states[k], poses[k], ifFirstUpdateAction);
        UpdateLook(states[k], poses[k], ifFirstUpdateAction);
        if (states[k].vstate != before) ShowPicture(k);
    }
    ifFirstUpdateAction = false;
}

void RenderParticles::UpdateState() {
    UpdatePeople();
    const double time = engine::Now();
    const auto sine = static_cast<float>(std::sin(time)), cosine = static_cast<float>(std::cos(time));
    const CrowdMesh::Form form{seatSizeHeight, seatSizeForward, seatSizeHalfWidth};
    bool finishWave = true;
    for (size_t k = 0; k < states.size(); ++k) {
        const PositionInfo& pose = poses[k];
        const float sway = sine * cos_[k] + cosine * sin_[k];
        const float scale =
            pose.f1 * std::max(seatMinimalScaleFactor, pose.sizeScaleParameter * pose.f2 * sway);
        const int rise = inwaveeffect ? waveeffect.GetOffset(pose.initPos, finishWave) : 0;
        m_crowdMesh.Place(k, pose.initPos, scale, form, static_cast<float>(rise));
        states[k].progi = (states[k].progi + 1) % std::max(animationL, 1);
    }
    if (inwaveeffect) waveeffect.UpdateState(finishWave);
    m_crowdMesh.Apply();
    CopyControlTransform();
}
