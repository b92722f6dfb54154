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

/// Returns the path of a sprite sheet. There are two for each kind of people: sheet B shows them from above,
/// sheet A from all other directions.
std::string SheetPath(Texture2DOption option, CodeBook::OrientationAngle orientation) {
    // The numbers of the sheets for male5, female51 and female52.
    constexpr std::array SheetNumbers{'8', '6', '7'};
    const char number = SheetNumbers.at(static_cast<size_t>(option));
    const char side = orientation == CodeBook::OrientationAngle::LookDown ? 'B' : 'A';
    return std::string("compress/result") + number + side + "_compress";
}

/// Sets `known` to `current`. Returns whether it was another position before.
bool UpdatePosition(Vector3& known, const Vector3& current) {
    if ((current - known).SquaredLength() < 1e-10f) return false;
    known = current;
    return true;
}

}  // namespace

void RenderQuads::StartLoad(RenderQuadsManager& manager) {
    // Make room for the people. In spite of this function's name, only Init() loads the sprite sheet.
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

/// Returns a copy of `texture` in other colours. Uses `target` as a buffer.
engine::Asset<engine::Texture> RenderQuads::GetGoodTexture(const engine::Asset<engine::Texture>& texture,
                                                           const engine::Asset<engine::RenderTexture>& target,
                                                           float hueShift, float saturationShift) {
    const auto shifted = engine::Asset<engine::Texture>::Make(texture->Width(), texture->Height());
    shifted->name = "GetGoodTexture";

    if (!m_colourShift) m_colourShift = engine::Asset<engine::ComputeShader>::Make(computeShader);
    m_colourShift->SetTexture("Src", texture);
    m_colourShift->SetTexture("Dst", target);
    m_colourShift->SetFloat("colorshift", hueShift);
    m_colourShift->SetFloat("sshift", saturationShift);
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
    m_updatesToWait = StartDelay;
    const auto renderer = GetComponent<engine::Renderer>();
    m_material = renderer ? renderer->OwnMaterial() : nullptr;
    if (!m_material)
        return engine::LogError("{0} has no material, so its spectators aren't shown", Owner().Name());
    SetupBlendMode(*m_material);
    m_cameraPosition = m_manager->CameraPos();
    m_playerPosition = m_manager->PlayerPos();
    m_isFirstUpdate = true;
    InitPeople();
    loadTexture(/*onFinish=*/{});
}

/// Resets all people. Nobody is drawn at first. They get their first states group by group.
void RenderQuads::InitPeople() {
    // Choose three of the eight time groups at random.
    constexpr int UsedGroups = 3;
    std::array<int32_t, 8> groups{0, 1, 2, 3, 4, 5, 6, 7};
    engine::Random::Shuffle(groups);
    for (size_t i = 0; i < states.size(); ++i) {
        animatorStatus& status = states[i];
        status.timegroup = groups[static_cast<size_t>(engine::Random::Range(0, UsedGroups))];
        // A person starts when `progi`, the current frame, reaches 0.
        status.progi = status.progshift = -GroupDelay * status.timegroup - 1;
        status.curState = HumanState::Empty;
        status.action = -1;
        status.targetptr = StripLength;
        if (const stSeat* seat = m_manager->SeatOf(status))
            poses[i].currPos = poses[i].realtimePos = poses[i].targetPos = seat->pos;
    }
}

void RenderQuads::OnEnabled() {
    // Deactivating the object has stopped the loading, so start it again.
    if (m_material && !isInited && !m_loading.Running()) loadTexture(/*onFinish=*/{});
}

void RenderQuads::loadTexture(std::function<void()> onFinish) {
    m_loading = StartTask(AsyncLoadResource(std::move(onFinish)));
}

engine::Task<> RenderQuads::AsyncLoadResource(std::function<void()> onFinish) {
    const std::string sheet = SheetPath(texture2DOption, orientation);
    const auto load = engine::Resources::LoadAsync<engine::Texture>(sheet);
    co_await load;
    m_sheet = load->Result();
    if (!m_sheet) {
        engine::LogError("Can't load the sprite sheet of {0}, so its spectators aren't shown: {1}",
                         Owner().Name(), load->Error());
        co_return;
    }

    // Reading the sheet's index takes a while, so wait for a frame with time left.
    while (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
    CodeBook::CodeBook& book = CodeBook::CodeBook::instance();
    m_sheetIndex = book.AddCompressedImg(sheet + "_t", m_sheetRows, m_sheetColumns);
    m_header = book.getHeader();
    isInited = m_header.colsLarge > 0 && m_sheetRows > 0 && m_sheetColumns > 0;
    if (onFinish) onFinish();
}

void RenderQuads::OnFixedUpdate() {
    if (!isInited) return;
    const bool isUpdateDue = m_fixedSteps % 2 != 0;
    ++m_fixedSteps;
    if (!isUpdateDue) return;

    if (!m_mesh) {
        if (FrameBudget::IsUsedUp()) return;
        InitMesh();
    }
    if (m_updatesToWait > 0) {
        --m_updatesToWait;
        return;
    }
    // Before the first head counts, it isn't known who should be there.
    if (!m_manager->regionproc.HasHeatMap()) return;
    m_material->SetMainTexture(m_sheet);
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

    // Draw distant people first, or they would cover those in front of them.
    std::vector<std::pair<float, size_t>> order;
    for (size_t i = 0; i < people; ++i)
        order.emplace_back(-(poses[i].currPos - m_cameraPosition).SquaredLength(), i);
    std::ranges::sort(order);

    std::vector<uint32_t> indices;
    indices.reserve(people * 6);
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
    const Changes changes{.isFirstUpdate = m_isFirstUpdate,
                          .hasCameraMoved = UpdatePosition(m_cameraPosition, m_manager->CameraPos()),
                          .hasPlayerMoved = UpdatePosition(m_playerPosition, m_manager->PlayerPos())};
    m_isFirstUpdate = false;
    for (size_t i = 0; i < states.size(); ++i) UpdatePerson(i, changes);

    m_material->SetColour("_Color",
                          {luminance, luminance, luminance, m_material->ColourOrDefault("_Color").a});
    UpdateMesh();
}

void RenderQuads::UpdatePerson(size_t person, const Changes& changes) {
    animatorStatus& status = states[person];
    PositionInfo& pose = poses[person];
    const bool isFirstUpdate = changes.isFirstUpdate;

    // People get a new state at frame 0 of their animation cycle. They keep their state while they walk for
    // several cycles: `stack` isn't 0 then.
    const bool isStateOver = status.progi == 0 && status.stack == 0;
    const bool mustChooseRow = isStateOver || isFirstUpdate;
    if (mustChooseRow || changes.hasPlayerMoved) UpdateSeatAngle(person);

    // In the first update, everybody gets a state, even if their time group hasn't started yet: `progi` still
    // has its initial value then, which is `progshift`.
    const bool getsNewState = isFirstUpdate ? status.progi == status.progshift : isStateOver;
    if (getsNewState) {
        m_manager->regionproc.updateAction(status, pose, isFirstUpdate);
        status.action = static_cast<int32_t>(status.curState);
    }
    if (mustChooseRow) ChooseSheetRow(person);

    // In the first update, draw everybody who is already seated, even if their time group hasn't started yet.
    const bool hasStarted = status.progi >= 0;
    if (hasStarted || isFirstUpdate) ShowPicture(person);

    const bool isAnimated = hasStarted && status.action >= 0;
    if (isAnimated) MovePerson(person);
    const bool mayHaveMoved = isAnimated && (isStateOver || pose.currPos != pose.targetPos);
    if (isFirstUpdate || changes.hasCameraMoved || mayHaveMoved) PlaceQuad(person);

    AdvanceFrame(status);
}

/// Applies the changes of this update to the mesh.
void RenderQuads::UpdateMesh() {
    if (m_placesChanged) {
        m_placesChanged = false;
        // Keep the bounds, which are always in view.
        const engine::Bounds bounds = m_mesh->GetBounds();
        m_mesh->SetVertices(m_vertices);
        m_mesh->SetNormals(m_normals);
        m_mesh->SetBounds(bounds);
    }
    if (m_cellsChanged) {
        m_cellsChanged = false;
        m_mesh->SetUv(m_uv);
    }
}

/// Updates `dot` and `cross`, which tell how a person's seat is turned relative to the player.
void RenderQuads::UpdateSeatAngle(size_t person) {
    const stSeat* seat = m_manager->SeatOf(states[person]);
    if (!seat) return;
    const Vector3 fromPlayer = (seat->pos - m_playerPosition).Normalised();
    const Vector3& facing = seat->dirToCenter;
    m_views[person].dot = fromPlayer.x * facing.x + fromPlayer.z * facing.z;
    m_views[person].cross = fromPlayer.z * facing.x - fromPlayer.x * facing.z;
}

/// Chooses the row of the sprite sheet that shows the person from the right direction.
void RenderQuads::ChooseSheetRow(size_t person) {
    const CodeBook::CodeBook& book = CodeBook::CodeBook::instance();
    animatorStatus& status = states[person];
    View& view = m_views[person];
    const auto direction = book.CacTurnFlag(view.sin, view.cos, view.dot, {0, view.cross, 0});
    book.getAction(status.status, static_cast<int32_t>(status.curState), status.action, view.row, direction);
}

/// Returns the cell of the sprite sheet that shows the person's action in the current frame. Returns null if
/// nobody is to be drawn, or if there is no such cell.
const CodeBook::CodeBook::HashIdx* RenderQuads::FindCell(size_t person) {
    const animatorStatus& status = states[person];
    if (status.action < 0) return nullptr;

    // The full sheet has a block for each frame.
    const int32_t block = std::max(status.progi, 0);
    const int32_t column = m_header.cols * (block % m_header.colsLarge) + status.action;
    const int32_t row = m_header.rows * (block / m_header.colsLarge) + m_views[person].row;
    const auto* cell = CodeBook::CodeBook::instance().FindIndex(column, row, *m_sheetIndex);
    if (!cell && !m_loggedMissingCell) {
        m_loggedMissingCell = true;
        engine::LogError("{0}: the sprite sheet has no image for row {1}, column {2}", Owner().Name(), row,
                         column);
    }
    return cell;
}

void RenderQuads::ShowPicture(size_t person) {
    const auto* cell = FindCell(person);
    const int32_t cellIndex = cell ? cell->rowIdx * m_sheetColumns + cell->colIdx : -1;
    if (cellIndex == m_views[person].cell) return;
    m_views[person].cell = cellIndex;
    m_cellsChanged = true;

    engine::Vector2* corner = &m_uv[person * 4];
    if (!cell) {
        // The sprite sheet is transparent in this corner.
        std::fill_n(corner, 4, engine::Vector2());
        return;
    }
    const float cellWidth = 1 / static_cast<float>(m_sheetColumns);
    const float cellHeight = 1 / static_cast<float>(m_sheetRows);
    const float left = static_cast<float>(cell->colIdx) * cellWidth;
    const float top = 1 - static_cast<float>(cell->rowIdx) * cellHeight;
    corner[0] = {left, top - cellHeight};
    corner[1] = {left + cellWidth, top - cellHeight};
    corner[2] = {left, top};
    corner[3] = {left + cellWidth, top};
}

void RenderQuads::MovePerson(size_t person) {
    const animatorStatus& status = states[person];
    PositionInfo& pose = poses[person];
    const int32_t finishedCycles = status.stack - status.stacki;
    const float progress = CodeBook::CodeBook::instance().PoseAnimator(
        status.progi, status.action, StripLength, status.stack, finishedCycles);
    pose.realtimePos = pose.currPos * (1 - progress) + pose.targetPos * progress;
}

void RenderQuads::AdvanceFrame(animatorStatus& status) const {
    ++status.progi;
    const bool isCycleOver = status.progi >= status.targetptr;
    if (!isCycleOver) return;

    // A long way takes several walk cycles, of which `stacki` are left.
    const bool repeatsWalkCycle = status.stacki > 0;
    if (repeatsWalkCycle) {
        status.progi = CodeBook::CodeBook::instance().GetStackActionPtr(status.action);
        --status.stacki;
        return;
    }

    status.stack = 0;
    status.targetptr = StripLength;
    // With `playtoend`, the cycle now goes on to its last frame. Otherwise, the next one begins.
    if (!status.playtoend) status.progi = 0;
    status.playtoend = false;
}

/// Moves the person's quad to their current position, and turns it to the camera.
void RenderQuads::PlaceQuad(size_t person) {
    const Vector3& foot = poses[person].realtimePos;
    View& view = m_views[person];
    const Vector3 fromCamera{foot.x - m_cameraPosition.x, 0, foot.z - m_cameraPosition.z};
    const float distance = fromCamera.Length();
    // If the person is right below the camera, there is no direction. Keep the last one.
    if (distance > 1e-5f) {
        view.sin = fromCamera.x / distance;
        view.cos = fromCamera.z / distance;
    }

    const float halfWidth = m_manager->size * width / 2;
    const Vector3 side{halfWidth * view.cos, 0, -halfWidth * view.sin};
    const Vector3 up{0, m_manager->size * height, 0};
    Vector3* corner = &m_vertices[person * 4];
    corner[0] = foot - side;
    corner[1] = foot + side;
    corner[2] = corner[0] + up;
    corner[3] = corner[1] + up;
    std::fill_n(&m_normals[person * 4], 4, Vector3{-view.sin, 0, -view.cos});
    m_placesChanged = true;
}
