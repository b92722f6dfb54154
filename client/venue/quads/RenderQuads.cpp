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
/// Number of updates between the starts of two time groups. People are divided into such groups, so that they
/// don't all begin at once.
constexpr int32_t UpdatesBetweenGroups = 10;
/// Number of updates between loading the sprite sheet and drawing the first people.
constexpr int32_t UpdatesBeforeStart = 10;

/// Returns the path of a sprite sheet. There are two for each kind of people: sheet B shows them from above,
/// sheet A from all other directions.
std::string SheetPath(Texture2DOption option, CodeBook::OrientationAngle orientation) {
    // The numbers of the sheets for male5, female51 and female52.
    constexpr std::array SheetNumbers{'8', '6', '7'};
    const char number = SheetNumbers.at(static_cast<size_t>(option));
    const char side = orientation == CodeBook::OrientationAngle::LookDown ? 'B' : 'A';
    return std::string("compress/result") + number + side + "_compress";
}

/// Sets `last` to `current`, unless both positions are almost the same. Returns whether `last` has changed.
bool StoreIfMoved(Vector3& last, const Vector3& current) {
    if ((current - last).SquaredLength() < 1e-10f) return false;
    last = current;
    return true;
}

}  // namespace

/// In spite of its name, loads nothing: Init() does.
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

/// Returns a copy of `texture` in other colours.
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
    m_updatesToWait = UpdatesBeforeStart;
    const auto renderer = GetComponent<engine::Renderer>();
    m_material = renderer ? renderer->OwnMaterial() : nullptr;
    if (!m_material)
        return engine::LogError("{0} has no material, so its spectators aren't shown", Owner().Name());
    // The pictures of people have a transparent background.
    SetupBlendMode(*m_material);
    m_cameraPosition = m_manager->CameraPos();
    m_playerPosition = m_manager->PlayerPos();
    m_isFirstUpdate = true;
    InitPeople();
    loadTexture(/*onFinish=*/{});
}

/// Resets all people. Nobody is drawn at first.
void RenderQuads::InitPeople() {
    // Divide the people into three groups that start at different times, or everybody would move in step.
    // Choose these groups at random from eight, so that other RenderQuads start at other times.
    constexpr int UsedGroups = 3;
    std::array<int32_t, 8> groups{0, 1, 2, 3, 4, 5, 6, 7};
    engine::Random::Shuffle(groups);
    for (size_t i = 0; i < states.size(); ++i) {
        animatorStatus& status = states[i];
        status.timegroup = groups[static_cast<size_t>(engine::Random::Range(0, UsedGroups))];
        // A person starts when `progi`, the current frame, reaches 0.
        status.progi = status.progshift = -UpdatesBetweenGroups * status.timegroup - 1;
        status.curState = HumanState::Empty;
        constexpr int32_t DrawNobody = -1;
        status.action = DrawNobody;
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

/// Loads the sprite sheet and its index, which tells where each picture is in the sheet. Then calls
/// `onFinish`. If the sheet is missing, doesn't call it.
engine::Task<> RenderQuads::AsyncLoadResource(std::function<void()> onFinish) {
    const std::string sheetPath = SheetPath(texture2DOption, orientation);
    const std::string indexPath = sheetPath + "_t";
    const auto load = engine::Resources::LoadAsync<engine::Texture>(sheetPath);
    co_await load;
    m_sheet = load->Result();
    if (!m_sheet) {
        engine::LogError("Can't load the sprite sheet of {0}, so its spectators aren't shown: {1}",
                         Owner().Name(), load->Error());
        co_return;
    }

    // Reading the index takes a while, so wait for a frame with time left.
    while (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
    CodeBook::CodeBook& book = CodeBook::CodeBook::instance();
    m_sheetIndex = book.AddCompressedImg(indexPath, m_sheetRows, m_sheetColumns);
    m_header = book.getHeader();
    // This class can only draw people with the concert code book. With any other, getHeader() returns zeros,
    // and nobody is drawn.
    isInited = m_header.colsLarge > 0 && m_sheetRows > 0 && m_sheetColumns > 0;
    if (onFinish) onFinish();
}

void RenderQuads::OnFixedUpdate() {
    if (!isInited) return;
    const bool isUpdateDue = m_fixedSteps % 2 != 0;
    ++m_fixedSteps;
    if (!isUpdateDue) return;

    if (!m_mesh) {
        // Creating the mesh takes a while, so wait for a frame with time left.
        if (FrameBudget::IsUsedUp()) return;
        InitMesh();
    }
    if (m_updatesToWait > 0) {
        --m_updatesToWait;
        return;
    }
    // Before the first head counts, it isn't known who should be there.
    if (!m_manager->regionproc.HasHeatMap()) return;
    // Scripts may have loaded another sheet with loadTexture().
    m_material->SetMainTexture(m_sheet);
    UpdateState();
}

/// Creates the mesh, with an invisible quad for each person on their seat.
void RenderQuads::InitMesh() {
    const size_t people = states.size();
    m_mesh = engine::Asset<engine::Mesh>::Make(Owner().Name());
    m_vertices.resize(people * CornersPerQuad);
    m_normals.resize(people * CornersPerQuad);
    // Everybody is invisible at first: all texture coordinates are 0, and the sprite sheet is transparent in
    // that corner.
    m_uv.assign(people * CornersPerQuad, {});

    // Draw distant people first, or they would cover those in front of them. This order stays, even if the
    // camera moves later.
    std::vector<std::pair<float, size_t>> farthestFirst;
    for (size_t i = 0; i < people; ++i)
        farthestFirst.emplace_back(-(poses[i].currPos - m_cameraPosition).SquaredLength(), i);
    std::ranges::sort(farthestFirst);

    // Each quad consists of two triangles.
    constexpr std::array<uint32_t, 6> TriangleCorners{0, 2, 1, 2, 3, 1};
    std::vector<uint32_t> indices;
    indices.reserve(people * TriangleCorners.size());
    for (const auto& [sortKey, person] : farthestFirst) {
        PlaceQuad(person);
        const auto firstCorner = static_cast<uint32_t>(person * CornersPerQuad);
        for (const uint32_t corner : TriangleCorners) indices.push_back(firstCorner + corner);
    }

    m_mesh->SetVertices(m_vertices);
    m_mesh->SetNormals(m_normals);
    m_mesh->SetUv(m_uv);
    m_mesh->SetTriangles(indices);
    // Set bounds that are always in view, so that the mesh is never culled.
    m_mesh->SetBounds({{0, 2.5f, 0}, Vector3::One() * 1000});
    GetComponent<engine::Renderer>()->SetMesh(m_mesh);
}

/// Updates all people and the mesh.
void RenderQuads::UpdateState() {
    const Changes changes{.isFirstUpdate = m_isFirstUpdate,
                          .hasCameraMoved = StoreIfMoved(m_cameraPosition, m_manager->CameraPos()),
                          .hasPlayerMoved = StoreIfMoved(m_playerPosition, m_manager->PlayerPos())};
    m_isFirstUpdate = false;
    for (size_t i = 0; i < states.size(); ++i) UpdatePerson(i, changes);

    m_material->SetColour("_Color",
                          {luminance, luminance, luminance, m_material->ColourOrDefault("_Color").a});
    UpdateMesh();
}

/// Updates a person's state, picture and position, and moves their animation on by a frame.
void RenderQuads::UpdatePerson(size_t person, const Changes& changes) {
    animatorStatus& status = states[person];
    PositionInfo& pose = poses[person];
    const bool isFirstUpdate = changes.isFirstUpdate;

    // People get a new state at frame 0 of their animation cycle. They keep their state while they walk for
    // several cycles: `stack` isn't 0 then.
    const bool isStateOver = status.progi == 0 && status.stack == 0;
    const bool mustChooseRow = isStateOver || isFirstUpdate;
    // The row of the sprite sheet depends on this angle. When the player moves, the row only changes with the
    // person's next state.
    if (mustChooseRow || changes.hasPlayerMoved) UpdateSeatAngle(person);

    // In the first update, everybody gets a state, even if their time group hasn't started yet: `progi` still
    // has its initial value then, which is `progshift`.
    const bool getsNewState = isFirstUpdate ? status.progi == status.progshift : isStateOver;
    if (getsNewState) {
        m_manager->regionproc.updateAction(status, pose, isFirstUpdate);
        // In the concert code book, a person's action is their HumanState.
        status.action = static_cast<int32_t>(status.curState);
    }
    if (mustChooseRow) ChooseSheetRow(person);

    // In the first update, draw everybody who is already seated, even if their time group hasn't started yet.
    const bool hasStarted = status.progi >= 0;
    if (hasStarted || isFirstUpdate) ShowPicture(person);

    const bool isAnimated = hasStarted && status.action >= 0;
    if (isAnimated) MovePerson(person);
    // Even if the person doesn't walk now, a new state may have moved them, for example to their seat.
    const bool mayHaveMoved = isAnimated && (isStateOver || pose.currPos != pose.targetPos);
    if (isFirstUpdate || changes.hasCameraMoved || mayHaveMoved) PlaceQuad(person);

    AdvanceFrame(status);
}

/// Applies the changes of this update to the mesh.
void RenderQuads::UpdateMesh() {
    if (m_verticesChanged) {
        m_verticesChanged = false;
        // Keep the bounds, which are always in view.
        const engine::Bounds bounds = m_mesh->GetBounds();
        m_mesh->SetVertices(m_vertices);
        m_mesh->SetNormals(m_normals);
        m_mesh->SetBounds(bounds);
    }
    if (m_uvChanged) {
        m_uvChanged = false;
        m_mesh->SetUv(m_uv);
    }
}

/// Updates `dot` and `cross`, which tell how a person's seat is turned relative to the player. `dot` is 1 if
/// it faces away from the player, and -1 if it faces the player. `cross` is positive if it faces to the
/// right, as seen from the player.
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
    // CacTurnFlag() takes the cross product as a vector, but only reads its vertical component.
    const auto direction = book.CacTurnFlag(view.sin, view.cos, view.dot, {0, view.cross, 0});
    // Set `view.row`, and `status.action`, which is the column.
    book.getAction(status.status, static_cast<int32_t>(status.curState), status.action, view.row, direction);
}

/// Returns the cell of the sprite sheet that shows the person's action in the current frame. Returns null if
/// nobody is to be drawn, or if there is no such cell.
const CodeBook::CodeBook::HashIdx* RenderQuads::FindCell(size_t person) {
    const animatorStatus& status = states[person];
    if (status.action < 0) return nullptr;

    // The full sheet has a block for each frame, with `colsLarge` blocks side by side. In each block, there's
    // a column for each action, and a row for each direction.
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

/// Sets the texture coordinates of a person's quad to the cell that shows their action in the current frame.
void RenderQuads::ShowPicture(size_t person) {
    const auto* cell = FindCell(person);
    constexpr int32_t NobodyDrawn = -1;
    const int32_t cellIndex = cell ? cell->rowIdx * m_sheetColumns + cell->colIdx : NobodyDrawn;
    if (cellIndex == m_views[person].cell) return;
    m_views[person].cell = cellIndex;
    m_uvChanged = true;

    engine::Vector2* uv = &m_uv[person * CornersPerQuad];
    if (!cell) {
        // Make the quad invisible: the sprite sheet is transparent at (0, 0).
        std::fill_n(uv, CornersPerQuad, engine::Vector2());
        return;
    }
    const float cellWidth = 1 / static_cast<float>(m_sheetColumns);
    const float cellHeight = 1 / static_cast<float>(m_sheetRows);
    const float left = static_cast<float>(cell->colIdx) * cellWidth;
    const float top = 1 - static_cast<float>(cell->rowIdx) * cellHeight;
    // Same order as in PlaceQuad(): both lower corners, then both upper ones.
    uv[0] = {left, top - cellHeight};
    uv[1] = {left + cellWidth, top - cellHeight};
    uv[2] = {left, top};
    uv[3] = {left + cellWidth, top};
}

/// Moves a person to where they are in the current frame. Only walking people change their position.
void RenderQuads::MovePerson(size_t person) {
    const animatorStatus& status = states[person];
    PositionInfo& pose = poses[person];
    // The walk cycle is repeated `stack` times, of which `stacki` are left.
    const int32_t finishedCycles = status.stack - status.stacki;
    const float progress = CodeBook::CodeBook::instance().PoseAnimator(
        status.progi, status.action, StripLength, status.stack, finishedCycles);
    pose.realtimePos = pose.currPos * (1 - progress) + pose.targetPos * progress;
}

/// Goes on to the next frame of the person's animation. At the end of the cycle, repeats it or begins the
/// next one.
void RenderQuads::AdvanceFrame(animatorStatus& status) const {
    // `progi` is the current frame, `targetptr` the one at which the cycle ends.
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
    // With `playtoend`, the current cycle now goes on until all of its `StripLength` frames have been shown.
    // Otherwise, the next cycle begins.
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

    // `side` points to the right, as seen from the camera.
    const float halfWidth = m_manager->size * width / 2;
    const Vector3 side{halfWidth * view.cos, 0, -halfWidth * view.sin};
    const Vector3 up{0, m_manager->size * height, 0};
    Vector3* corner = &m_vertices[person * CornersPerQuad];
    corner[0] = foot - side;
    corner[1] = foot + side;
    corner[2] = corner[0] + up;
    corner[3] = corner[1] + up;
    std::fill_n(&m_normals[person * CornersPerQuad], CornersPerQuad, Vector3{-view.sin, 0, -view.cos});
    m_verticesChanged = true;
}
