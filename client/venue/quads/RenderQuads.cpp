#include "client/venue/quads/RenderQuads.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "client/venue/FrameBudget.h"
#include "client/venue/MakeTransparent.h"
#include "client/venue/quads/RenderQuadsManager.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/render/CommandBuffer.h"

using engine::Vector3;

namespace {

constexpr int32_t StripLength = RenderQuads::StripLength;
/// Number of update steps between the starts of two time groups. People are divided into such groups, so that
/// they don't all begin at once.
constexpr int32_t GroupDelay = 10;
/// Number of update steps between loading the sprite sheet and drawing the first people.
constexpr int32_t StartDelay = 10;

std::string SheetPath(Texture2DOption option, CodeBook::OrientationAngle orientation) {
    constexpr std::array Numbers{'8', '6', '7'};
    const bool below = orientation == CodeBook::OrientationAngle::LookDown;
    return std::string("compress/result") + Numbers.at(static_cast<size_t>(option)) + (below ? 'B' : 'A') +
           "_compress";
}

}  // namespace

void RenderQuads::StartLoad(RenderQuadsManager& manager) {
    const auto people = static_cast<size_t>(std::max(actualPeopleNum, 0));
    m_manager = &manager;
    states.assign(people, {});
    poses.assign(people, {});
    m_views.assign(people, {});
    // Discard the mesh, which was made for another number of people.
    m_mesh = nullptr;
}

void RenderQuads::SetSeat(int32_t seatID, int32_t idx) {
    if (idx < 0 || static_cast<size_t>(idx) >= states.size())
        return engine::LogError("SetSeat Error array out of bounds idx == {0} states.Length == {1}", idx,
                                states.size());
    states[static_cast<size_t>(idx)].seatId = seatID;
}

void RenderQuads::SetupBlendMode(engine::Material& material) {
    MakeTransparent(material);
    material.EnableKeyword("_ALPHATEST_ON");
}

engine::Asset<engine::Texture> RenderQuads::GetGoodTexture(const engine::Asset<engine::Texture>& texture,
                                                           const engine::Asset<engine::RenderTexture>& target,
                                                           float colorshift, float sshift) {
    const auto shifted = engine::Asset<engine::Texture>::Make(texture->Width(), texture->Height());
    shifted->name = "GetGoodTexture";
    if (!m_colourShift) m_colourShift = engine::Asset<engine::ComputeShader>::Make(computeShader);
    m_colourShift->SetTexture("Src", texture);
    m_colourShift->SetTexture("Dst", target);
    m_colourShift->SetFloat("colorshift", colorshift);
    m_colourShift->SetFloat("sshift", sshift);
    m_colourShift->SetInteger("width", texture->Width());
    m_colourShift->SetInteger("height", texture->Height());
    m_colourShift->Dispatch(m_colourShift->FindKernel("CSMain"), texture->Width(), texture->Height());
    return toTexture2D(target, shifted);
}

engine::Asset<engine::Texture> RenderQuads::toTexture2D(
    const engine::Asset<engine::RenderTexture>& renderTexture,
    const engine::Asset<engine::Texture>& texture) {
    engine::RenderTexture::SetActive(renderTexture);
    engine::CommandBuffer commands;
    commands.CopyTexture(renderTexture, texture);
    commands.Execute();
    return texture;
}

void RenderQuads::Init() {
    m_loading.Stop();
    isInited = false;
    startcountdown = StartDelay;
    const auto renderer = GetComponent<engine::Renderer>();
    mat = renderer ? renderer->OwnMaterial() : nullptr;
    if (!mat) return engine::LogError("{0} has no material, so its spectators aren't shown", Owner().Name());
    SetupBlendMode(*mat);
    currentCameraPos = m_manager->CameraPos();
    currentPlayerPos = m_manager->PlayerPos();
    ifFirstUpdateAction = true;

    std::array<int32_t, 8> groups{0, 1, 2, 3, 4, 5, 6, 7};
    engine::Random::Shuffle(groups);
    for (size_t i = 0; i < states.size(); ++i) {
        animatorStatus& status = states[i];
        status.timegroup = groups[static_cast<size_t>(engine::Random::Range(0, 3))];
        status.progi = status.progshift = -GroupDelay * status.timegroup - 1;
        status.curState = HumanState::Empty;
        status.action = -1;
        status.targetptr = StripLength;
        if (const stSeat* seat = m_manager->SeatOf(status))
            poses[i].currPos = poses[i].realtimePos = poses[i].targetPos = seat->pos;
    }
    loadTexture({});
}

void RenderQuads::OnEnabled() {
    // Deactivating the object has stopped the loading, so start it again.
    if (mat && !isInited && !m_loading.Running()) loadTexture({});
}

void RenderQuads::loadTexture(std::function<void()> onFinish) {
    m_loading = StartTask(AsyncLoadResource(std::move(onFinish)));
}

engine::Task<> RenderQuads::AsyncLoadResource(std::function<void()> onFinish) {
    const std::string sheet = SheetPath(texture2DOption, orientation);
    const auto load = engine::Resources::LoadAsync<engine::Texture>(sheet);
    co_await load;
    texture0 = load->Result();
    if (!texture0) {
        engine::LogError("Can't load the sprite sheet of {0}, so its spectators aren't shown: {1}",
                         Owner().Name(), load->Error());
        co_return;
    }
    while (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
    CodeBook::CodeBook& book = CodeBook::CodeBook::instance();
    hashArray = book.AddCompressedImg(sheet + "_t", imgRowsCount, imgColsCount);
    m_header = book.getHeader();
    isInited = m_header.colsLarge > 0 && imgRowsCount > 0 && imgColsCount > 0;
    if (onFinish) onFinish();
}

void RenderQuads::OnFixedUpdate() {
    if (!isInited || every_n_frame++ % 2 == 0) return;
    if (!m_mesh) {
        if (FrameBudget::IsUsedUp()) return;
        InitMesh();
    }
    if (startcountdown > 0) {
        --startcountdown;
        return;
    }
    if (!m_manager->regionproc.HasHeatMap()) return;
    mat->SetMainTexture(texture0);
    UpdateState();
}

void RenderQuads::InitMesh() {
    const size_t people = states.size();
    m_mesh = engine::Asset<engine::Mesh>::Make(Owner().Name());
    m_vertices.resize(people * 4);
    m_normals.resize(people * 4);
    // Everybody is invisible at first: all texture coordinates are 0, and the sprite sheet is transparent in
    // that corner.
    m_uv.assign(people * 4, {});
    std::vector<uint32_t> indices;
    indices.reserve(people * 6);
    // Draw distant people first, or they would cover those in front of them.
    std::vector<std::pair<float, size_t>> order;
    for (size_t i = 0; i < people; ++i)
        order.emplace_back(-(poses[i].currPos - currentCameraPos).SquaredLength(), i);
    std::ranges::sort(order);
    for (const auto& [distance, i] : order) {
        PlaceQuad(i);
        const auto first = static_cast<uint32_t>(i * 4);
        for (const uint32_t corner : {0u, 2u, 1u, 2u, 3u, 1u}) indices.push_back(first + corner);
    }
    m_mesh->SetVertices(m_vertices);
    m_mesh->SetNormals(m_normals);
    m_mesh->SetUv(m_uv);
    m_mesh->SetTriangles(indices);
    // Set bounds that are always in view, so that the mesh is never culled.
    m_mesh->SetBounds({{0, 2.5f, 0}, Vector3::One() * 1000});
    GetComponent<engine::Renderer>()->SetMesh(m_mesh);
}

void RenderQuads::UpdateState() {
    const auto moved = [](const Vector3& now, Vector3& before) {
        if ((now - before).SquaredLength() < 1e-10f) return false;
        before = now;
        return true;
    };
    const bool cameraMoved = moved(m_manager->CameraPos(), currentCameraPos) || ifFirstUpdateAction;
    const bool playerMoved = moved(m_manager->PlayerPos(), currentPlayerPos);
    const bool first = std::exchange(ifFirstUpdateAction, false);

    for (size_t i = 0; i < states.size(); ++i) {
        animatorStatus& status = states[i];
        // People get a new state at frame 0 of their animation cycle. They keep their state while they walk
        // for several cycles: `stack` isn't 0 then.
        const bool asks = status.progi == 0 && status.stack == 0;
        if (asks || playerMoved || first) UpdateSeatAngle(i);
        if (first ? status.progi == status.progshift : asks) {
            m_manager->regionproc.updateAction(status, poses[i], first);
            status.action = static_cast<int32_t>(status.curState);
        }
        if (asks || first) ChooseSheetRow(i);
        const bool walks = status.progi >= 0 && status.action >= 0;
        // In the first update, draw everybody who is already seated, even if their time group hasn't started
        // yet.
        if (status.progi >= 0 || first) ShowPicture(i);
        if (walks) MovePerson(i);
        if (cameraMoved || (walks && (asks || poses[i].currPos != poses[i].targetPos))) PlaceQuad(i);
        AdvanceFrame(status);
    }

    mat->SetColour("_Color", {luminance, luminance, luminance, mat->ColourOrDefault("_Color").a});
    if (std::exchange(m_placesChanged, false)) {
        const engine::Bounds bounds = m_mesh->GetBounds();
        m_mesh->SetVertices(m_vertices);
        m_mesh->SetNormals(m_normals);
        m_mesh->SetBounds(bounds);
    }
    if (std::exchange(m_cellsChanged, false)) m_mesh->SetUv(m_uv);
}

/// Updates `dot` and `cross`, which tell how a person's seat is turned relative to the player.
void RenderQuads::UpdateSeatAngle(size_t person) {
    const stSeat* seat = m_manager->SeatOf(states[person]);
    if (!seat) return;
    const Vector3 way = (seat->pos - currentPlayerPos).Normalised();
    m_views[person].dot = way.x * seat->dirToCenter.x + way.z * seat->dirToCenter.z;
    m_views[person].cross = way.z * seat->dirToCenter.x - way.x * seat->dirToCenter.z;
}

void RenderQuads::ChooseSheetRow(size_t person) {
    const CodeBook::CodeBook& book = CodeBook::CodeBook::instance();
    animatorStatus& status = states[person];
    View& view = m_views[person];
    const auto flag = book.CacTurnFlag(view.sin, view.cos, view.dot, {0, view.cross, 0});
    book.getAction(status.status, static_cast<int32_t>(status.curState), status.action, view.row, flag);
}

void RenderQuads::ShowPicture(size_t person) {
    const animatorStatus& status = states[person];
    View& view = m_views[person];
    engine::Vector2* corner = &m_uv[person * 4];
    int32_t cell = -1;
    CodeBook::CodeBook::HashIdx place;
    if (status.action >= 0) {
        const int32_t block = std::max(status.progi, 0);
        const int32_t column = m_header.cols * (block % m_header.colsLarge) + status.action;
        const int32_t row = m_header.rows * (block / m_header.colsLarge) + view.row;
        if (const auto* found = CodeBook::CodeBook::instance().FindIndex(column, row, *hashArray)) {
            place = *found;
            cell = place.rowIdx * imgColsCount + place.colIdx;
        } else if (!std::exchange(m_loggedMissingCell, true)) {
            engine::LogError("{0}: the sprite sheet has no image for row {1}, column {2}", Owner().Name(),
                             row, column);
        }
    }
    if (std::exchange(view.cell, cell) == cell) return;
    m_cellsChanged = true;
    if (cell < 0) return std::fill_n(corner, 4, engine::Vector2()), void();
    const float cellWidth = 1 / static_cast<float>(imgColsCount),
                cellHeight = 1 / static_cast<float>(imgRowsCount);
    const float left = static_cast<float>(place.colIdx) * cellWidth;
    const float top = 1 - static_cast<float>(place.rowIdx) * cellHeight;
    corner[0] = {left, top - cellHeight};
    corner[1] = {left + cellWidth, top - cellHeight};
    corner[2] = {left, top};
    corner[3] = {left + cellWidth, top};
}

void RenderQuads::MovePerson(size_t person) {
    const animatorStatus& status = states[person];
    PositionInfo& pose = poses[person];
    const float way = CodeBook::CodeBook::instance().PoseAnimator(status.progi, status.action, StripLength,
                                                                  status.stack, status.stack - status.stacki);
    pose.realtimePos = pose.currPos * (1 - way) + pose.targetPos * way;
}

void RenderQuads::AdvanceFrame(animatorStatus& status) const {
    if (++status.progi < status.targetptr) return;
    if (status.stacki > 0) {
        status.progi = CodeBook::CodeBook::instance().GetStackActionPtr(status.action);
        --status.stacki;
        return;
    }
    status.stack = 0;
    status.targetptr = StripLength;
    if (!std::exchange(status.playtoend, false)) status.progi = 0;
}

void RenderQuads::PlaceQuad(size_t person) {
    const Vector3& foot = poses[person].realtimePos;
    View& view = m_views[person];
    const Vector3 way{foot.x - currentCameraPos.x, 0, foot.z - currentCameraPos.z};
    // If the person is right below the camera, there is no direction. Keep the last one.
    if (const float distance = way.Length(); distance > 1e-5f) {
        view.sin = way.x / distance;
        view.cos = way.z / distance;
    }
    const float halfWidth = m_manager->size * width / 2;
    const Vector3 side{halfWidth * view.cos, 0, -halfWidth * view.sin}, up{0, m_manager->size * height, 0};
    Vector3* corner = &m_vertices[person * 4];
    corner[0] = foot - side;
    corner[1] = foot + side;
    corner[2] = corner[0] + up;
    corner[3] = corner[1] + up;
    std::fill_n(&m_normals[person * 4], 4, Vector3{-view.sin, 0, -view.cos});
    m_placesChanged = true;
}
