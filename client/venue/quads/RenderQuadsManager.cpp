#include "client/venue/quads/RenderQuadsManager.h"

#include <algorithm>

#include "client/venue/FrameBudget.h"
#include "client/venue/quads/RenderQuads.h"
#include "engine/assets/AssetKinds.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/input/Input.h"
#include "engine/scene/Background.h"
#include "engine/scene/Scenes.h"

using engine::Vector3;

namespace {

engine::Ref<RenderQuadsManager> g_instance;

/// Loads the seats that are used if Init() gets none. If they can't be loaded, logs an error and returns
/// null.
engine::Task<engine::Asset<engine::TextFile>> LoadSeatList() {
    const auto load = engine::Resources::LoadAsync<engine::TextFile>("params/seatlist");
    co_await load;
    const auto file = load->Result();
    if (!file || file->Text().empty()) {
        engine::LogError("Can't load the list of seats, so the stands stay empty: {0}", load->Error());
        co_return nullptr;
    }
    co_return file;
}

/// Returns whether the player looks up, straight ahead or down at people who sit this many metres above them.
CodeBook::OrientationAngle OrientationTo(float heightAbovePlayer) {
    constexpr float MaxMetresForHorizontal = 5;
    if (heightAbovePlayer > MaxMetresForHorizontal) return CodeBook::OrientationAngle::LookUp;
    if (heightAbovePlayer >= -MaxMetresForHorizontal) return CodeBook::OrientationAngle::Horizontal;
    return CodeBook::OrientationAngle::LookDown;
}

}  // namespace

engine::Maybe<RenderQuadsManager> RenderQuadsManager::instance() { return g_instance.Get(); }

/// Finds the camera, and its effect for brightness, saturation and contrast. If it has none, adds one. Then
/// distributes the seats.
void RenderQuadsManager::OnStarted() {
    g_instance = this;
    const auto camera = engine::Scenes::Get().Find("Camera");
    m_mainCamera = camera ? camera->GetComponent<engine::Camera>() : nullptr;
    if (!m_mainCamera)
        return engine::LogError("{0} can't find the camera, an object named \"Camera\"", Owner().Name());

    // The player is where the camera is.
    m_playerTrans = &camera->Transform();
    m_colourEffect = camera->GetComponent<BrightnessSaturationAndContrast>();
    if (!m_colourEffect) {
        m_colourEffect = camera->AddComponent<BrightnessSaturationAndContrast>();
        m_colourEffect->briSatConShader = engine::Shader::Find("BrightnessSaturationAndContrast");
    }
    // Apply `brightness`, `saturation` and `contrast`.
    SetBs();

    Init();
}

void RenderQuadsManager::OnEnabled() {
    // Start the setup task again if deactivating this object has stopped it. Networked objects are inactive
    // until the server has sent their data.
    if (m_mainCamera && !ifInited) Init(m_seats);
}

void RenderQuadsManager::OnDestroyed() {
    if (g_instance == this) g_instance = nullptr;
}

void RenderQuadsManager::Init(const std::string& seatList) {
    m_setup.Stop();
    ifInited = false;
    // Deactivating this object stops the distribution. OnEnabled() then starts it again with the same list.
    m_seats = seatList;
    InitRenderQuads();
    m_setup = StartTask(ReadSeats(seatList));
}

/// Loads the seats from `seatList` or, if it's empty, from a resource. Then distributes them.
engine::Task<> RenderQuadsManager::ReadSeats(std::string seatList) {
    engine::Asset<engine::TextFile> file;
    if (seatList.empty()) {
        engine::Task<engine::Asset<engine::TextFile>> load = LoadSeatList();
        file = co_await std::move(load);
    }

    const bool hasSeats = file || !seatList.empty();
    if (hasSeats) {
        // Pass the file itself, since its text has several megabytes and shouldn't be copied.
        const auto read = engine::RunInBackground([file, text = std::move(seatList)] {
            RegionMapProcessor::RegionMapProcessor regions;
            regions.SetSeatFromString(file ? file->Text() : text);
            return regions;
        });
        // If the text is invalid, the seats stay as they were.
        auto regions = co_await read;
        if (regions.inited) regionproc = std::move(regions);
    }

    co_await DistributeSeats();
    ifInited = working = true;
}

bool RenderQuadsManager::Filled() const {
    if (!ifInited) return false;
    for (const Group& group : m_groups) {
        for (const auto& quads : group.quads) {
            if (quads && !quads->Filled()) return false;
        }
    }
    return true;
}

/// Finds all RenderQuads in the scene, and groups them by their `orientation`: whether the player looks up,
/// straight ahead or down at their people.
void RenderQuadsManager::InitRenderQuads() {
    m_groups.clear();
    for (RenderQuads* quads : engine::Scenes::Get().FindAll<RenderQuads>()) {
        const auto group = std::ranges::find(m_groups, quads->orientation, &Group::orientation);
        if (group == m_groups.end())
            m_groups.push_back({quads->orientation, {engine::Ref<RenderQuads>(quads)}});
        else
            group->quads.emplace_back(quads);
    }
    // DistributeSeats() divides the seats by the number of RenderQuads in the first group. Sort the groups,
    // so that the first one doesn't depend on the order of the objects in the scene.
    std::sort(m_groups.begin(), m_groups.end(),
              [](const Group& a, const Group& b) { return a.orientation > b.orientation; });
}

/// Divides all seats among the RenderQuads, over several frames.
engine::Task<> RenderQuadsManager::DistributeSeats() {
    if (m_groups.empty()) co_return;

    // Divide the seats at random into slots of about the same size. Each slot has one RenderQuads of each
    // group, which takes the slot's seats at its height: above the player, level with the player, or below.
    const size_t slots = m_groups.front().quads.size();
    const size_t seatsPerSlot = regionproc.seats.size() / slots;
    // Copy the order of the seats, since scripts may replace the seats while this task waits.
    const std::vector<int32_t> shuffledSeats = regionproc.ShuffledSeats();
    for (size_t slot = 0; slot < slots; ++slot) {
        const size_t begin = slot * seatsPerSlot;
        const bool isLastSlot = slot + 1 == slots;
        const size_t end = isLastSlot ? shuffledSeats.size() : begin + seatsPerSlot;
        for (const Group& group : m_groups) {
            if (slot >= group.quads.size()) {
                engine::LogError(
                    "Some spectators aren't shown: there are too few RenderQuads for the view direction {0}",
                    static_cast<int>(group.orientation));
                continue;
            }
            while (FrameBudget::IsUsedUp()) co_await engine::NextFrame();

            // This RenderQuads may have been destroyed in the meantime.
            if (!group.quads[slot]) continue;
            AssignSeats(*group.quads[slot], std::span(shuffledSeats).subspan(begin, end - begin));
        }
    }
}

/// Gives `quads` those of the seats that are at the right height: above the player, level with the player, or
/// below. Then starts to load its sprite sheet.
void RenderQuadsManager::AssignSeats(RenderQuads& quads, std::span<const int32_t> candidates) {
    std::vector<int32_t> seats;
    for (const int32_t seat : candidates) {
        if (IfAddSeat(quads, seat)) seats.push_back(seat);
    }
    quads.actualPeopleNum = static_cast<int32_t>(seats.size());
    quads.StartLoad(*this);
    for (size_t i = 0; i < seats.size(); ++i) quads.SetSeat(seats[i], static_cast<int32_t>(i));
    quads.Init();
}

bool RenderQuadsManager::IfAddSeat(const RenderQuads& quads, int32_t seatID) const {
    if (static_cast<size_t>(seatID) >= regionproc.seats.size()) return false;
    const float heightAbovePlayer = regionproc.seats[static_cast<size_t>(seatID)].pos.y - PlayerPos().y;
    return quads.orientation == OrientationTo(heightAbovePlayer);
}

void RenderQuadsManager::SetDataFromString(const std::string& text) {
    engine::CatchAndLog("Can't read the code book",
                        [&] { CodeBook::CodeBook::instance().SetDataFromString(text); });
}

void RenderQuadsManager::SetBs() {
    if (m_colourEffect) m_colourEffect->Set(brightness, saturation, contrast);
}

void RenderQuadsManager::UpdateViewDis() {
    // `ViewDis` is the distance in metres below which CodeBook::GetCosValueByViewDis() changes angles. With
    // 0, that function leaves all angles as they are.
    const float distance = PlayerPos().Length();  // in metres
    if (distance <= 22)
        ViewDis = 0;
    else if (distance <= 30)
        ViewDis = 28;
    else if (distance <= 36)
        ViewDis = 20;
    else
        ViewDis = 10;
    CodeBook::CodeBook::instance().viewDistance = ViewDis;
}

Vector3 RenderQuadsManager::CameraPos() const {
    return m_mainCamera ? m_mainCamera->Transform().Position() : Vector3();
}

void RenderQuadsManager::SetCameraPos(Vector3 position) {
    if (m_mainCamera) m_mainCamera->Transform().SetPosition(position);
}

Vector3 RenderQuadsManager::PlayerPos() const {
    return m_playerTrans ? m_playerTrans->Position() : Vector3();
}

/// Updates all people, unless StopRendering() has been called or the seats aren't distributed yet.
void RenderQuadsManager::OnFixedStep() {
    if (!working || !ifInited) return;
    for (const Group& group : m_groups) {
        for (const auto& quads : group.quads) {
            if (quads) quads->OnFixedUpdate();
        }
    }
}

// --- For development

void RenderQuadsManager::OnFrame() {
    if (takesTestKey && engine::Input::Get().KeyWentDown(engine::ui::KeyCode::Space)) StartFeedTestData();
}

void RenderQuadsManager::StartFeedTestData() {
    m_feeder.Stop();
    m_feeder = StartTask(RepeatTestProduction());
}

engine::Task<> RenderQuadsManager::TestProduction() {
    if (!ifInited && !m_setup.Running()) Init();
    co_await m_setup;
    FeedTestData();
}

/// For development: lets people come and leave all the time, by changing the head counts every eight seconds.
/// Never ends.
engine::Task<> RenderQuadsManager::RepeatTestProduction() {
    for (;;) {
        co_await TestProduction();
        co_await engine::Seconds(8);
    }
}

void RenderQuadsManager::FeedTestData() {
    const bool isEvenCall = m_testCalls % 2 == 0;

    // receiveHeatmap() needs a number for each region, and ignores the rest.
    const auto regions = static_cast<size_t>(std::max(regionproc.length, 90));
    // While people come to all other regions, they leave region 60, and the other way round.
    std::vector<int32_t> heatmap(regions, isEvenCall ? 40 : 45);
    heatmap[60] = isEvenCall ? 25 : 20;
    const std::vector<int32_t> nobodyClaps(regions);
    regionproc.receiveHeatmap(heatmap, nobodyClaps);
    ++m_testCalls;
}
