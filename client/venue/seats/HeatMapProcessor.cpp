#include "client/venue/seats/HeatMapProcessor.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/device/Files.h"

namespace HeatMapProcessor {

namespace {
/// Height at which people stand.
constexpr float Ground = -0.1f;
}  // namespace

HeatMapProcessor& HeatMapProcessor::instance() {
    static HeatMapProcessor processor;
    return processor;
}

void HeatMapProcessor::init() {
    if (inited) return;
    const auto cells = static_cast<size_t>(width * width);
    heatmap0.assign(cells, 0);
    heatmap1.assign(cells, 0);
    flows.assign(cells * Actions, 0);
    inited = true;
}

void HeatMapProcessor::SetCameraPose(float x, float y) {
    xcamera = x;
    ycamera = y;
}

void HeatMapProcessor::receiveHeatmap(const std::vector<int32_t>& headCounts, int columns, int rows) {
    if (!inited) return engine::LogError("Ignoring a heat map that arrived before the floor was set up");
    if (columns < 0 || rows < 0 ||
        headCounts.size() < static_cast<size_t>(columns) * static_cast<size_t>(rows))
        return engine::LogError("Ignoring a heat map of {0} by {1} cells that has only {2} values", columns,
                                rows, headCounts.size());
    std::fill(flows.begin(), flows.end(), 0);

    // Copy the counts to the floor. Their middle belongs to the cell below the camera.
    const int firstRow = static_cast<int>(ycamera / gridsize) - rows / 2;
    const int firstColumn = static_cast<int>(xcamera / gridsize) - columns / 2;
    for (int i = 0; i < rows; ++i) {
        for (int j = 0; j < columns; ++j) {
            const int column = firstColumn + j, row = firstRow + i;
            const bool isOnFloor = column >= 0 && row >= 0 && column < width && row < width;
            if (!isOnFloor) continue;
            heatmap1[static_cast<size_t>(column + width * row)] =
                headCounts[static_cast<size_t>(i * columns + j)];
        }
    }

    const bool hasEarlierHeatMap = startStatus > NoHeatMap;
    if (hasEarlierHeatMap) {
        // The caller has stored the earlier heat map in `heatmap0` with cycleHeatmap().
        MakeFlows();
    } else {
        // Everybody is new. updateActions() then places them on the floor.
        for (int32_t cell = 0; cell < width * width; ++cell)
            Flow(cell, Newcomer) = heatmap1[static_cast<size_t>(cell)];
        startStatus = HeatMapArrived;
    }
}

/// Finds out how people get from the previous heat map to the current one, and adds these moves to `flows`.
void HeatMapProcessor::MakeFlows() {
    // If there are more people than before, let newcomers fill the cells that have become fuller. `counts`
    // are the people in each cell without these newcomers.
    std::vector<int32_t> counts = heatmap1;
    int32_t arrivals = std::accumulate(heatmap1.begin(), heatmap1.end(), 0) -
                       std::accumulate(heatmap0.begin(), heatmap0.end(), 0);
    // Each round uses up newcomers: while some are left, at least one cell has more people than before.
    while (arrivals >= 1) {
        for (int32_t cell = 0; cell < width * width; ++cell) {
            const auto c = static_cast<size_t>(cell);
            if (counts[c] <= heatmap0[c]) continue;
            --counts[c];
            ++Flow(cell, Newcomer);
            --arrivals;
        }
    }

    // All others come from other cells.
    Balance(counts);
}

/// Compares `counts` with the previous heat map, cell by cell. Sends surplus people to the next cells on the
/// right and below, and takes missing people from there. Adds these moves to `flows`, and updates the
/// `counts` of the next cells, which are compared later.
void HeatMapProcessor::Balance(std::vector<int32_t>& counts) {
    for (int32_t cell = 0; cell < width * width; ++cell) {
        const int32_t difference = counts[static_cast<size_t>(cell)] - heatmap0[static_cast<size_t>(cell)];
        const bool isInLastColumn = cell % width == width - 1;
        const bool isInLastRow = cell / width == width - 1;
        const bool hasNextCells = !isInLastColumn || !isInLastRow;
        if (difference == 0 || !hasNextCells) continue;

        // Half of the people move between this cell and the one below, the others between this cell and the
        // one on the right. At the edges, there is only one of these cells. If people are missing here, both
        // numbers are negative, so the other cells lose people.
        int32_t below = difference / 2;
        if (isInLastColumn) below = difference;
        if (isInLastRow) below = 0;
        const int32_t right = difference - below;

        const bool hasSurplus = difference > 0;
        if (!isInLastColumn) {
            counts[static_cast<size_t>(cell + 1)] += right;
            int32_t& flow = hasSurplus ? Flow(cell + 1, FromLeft) : Flow(cell, FromRight);
            flow += std::abs(right);
        }
        if (!isInLastRow) {
            counts[static_cast<size_t>(cell + width)] += below;
            int32_t& flow = hasSurplus ? Flow(cell + width, FromAbove) : Flow(cell, FromBelow);
            flow += std::abs(below);
        }
    }
}

void HeatMapProcessor::updateActions(std::vector<int32_t>& actions, std::vector<animatorStatus>& status,
                                     std::vector<PositionInfo>& poses, int /*groupid*/) {
    const bool mustPlacePeople = inited && startStatus == HeatMapArrived;
    if (!mustPlacePeople) return;
    startStatus = PeoplePlaced;

    // Returns a random coordinate in metres within a row or column of cells.
    const auto randomWithin = [this](int32_t rowOrColumn) {
        return engine::Random::Range(gridsize * static_cast<float>(rowOrColumn),
                                     gridsize * static_cast<float>(rowOrColumn + 1));
    };
    const size_t people = std::min({actions.size(), status.size(), poses.size()});
    size_t person = 0;
    for (int32_t cell = 0; cell < width * width; ++cell) {
        for (int32_t n = Flow(cell, Newcomer); n > 0; --n, ++person) {
            if (person == people) return;
            actions[person] = Newcomer;
            status[person].active = true;
            const float x = randomWithin(cell % width);
            const float z = randomWithin(cell / width);
            poses[person].currPos = poses[person].targetPos = {x, Ground, z};
        }
    }
}

void HeatMapProcessor::updateAction(int32_t& action, bool& /*active*/, const PositionInfo& pose,
                                    int /*groupid*/) {
    const bool arePeoplePlaced = startStatus >= PeoplePlaced;
    if (inited && arePeoplePlaced) getAction(action, pose);
}

void HeatMapProcessor::getAction(int32_t& action, const PositionInfo& pose) {
    const int column = static_cast<int>(pose.currPos.x / gridsize);
    const int row = static_cast<int>(pose.currPos.z / gridsize);
    const bool isOnFloor = column >= 0 && row >= 0 && column < width && row < width;
    if (!inited || !isOnFloor) return;

    // `flows` has the number of people in this cell who still have to perform each Action. Let this person
    // perform the first one that isn't done.
    for (int32_t kind = FromBelow; kind < Actions; ++kind) {
        int32_t& count = Flow(column + width * row, static_cast<Action>(kind));
        if (count <= 0) continue;
        --count;
        action = kind;
        return;
    }
}

void HeatMapProcessor::getActions(std::vector<int32_t>& actionlist,
                                  const std::vector<PositionInfo>& poslist) {
    for (size_t i = 0; i < std::min(actionlist.size(), poslist.size()); ++i)
        getAction(actionlist[i], poslist[i]);
}

void HeatMapProcessor::getActionsIdle(std::vector<int32_t>& actionlist) {
    std::fill(actionlist.begin(), actionlist.end(), Idle);
}

void HeatMapProcessor::TestAction(std::vector<int32_t>& actions, std::vector<PositionInfo>& poses) {
    getActionsIdle(actions);
    for (PositionInfo& pose : poses) {
        const auto x = static_cast<float>(engine::Random::Range(0, 100));
        const auto z = static_cast<float>(engine::Random::Range(0, 100));
        pose.currPos = pose.targetPos = {x, Ground, z};
    }
}

void HeatMapProcessor::InitTest() {
    N_test = 10;
    flows0_test.assign(static_cast<size_t>(N_test * N_test * Actions), 0);
    for (size_t cell = 0; cell < flows0_test.size() / Actions; ++cell)
        flows0_test[cell * Actions + Newcomer] = 2;
    gridsize_test = 10;
    anchorx_test = anchory_test = 0;
}

void HeatMapProcessor::PrintFlow(const std::string& filename) const {
    std::string text;
    const auto rowLength = static_cast<size_t>(width);
    for (const auto* map : {&heatmap0, &heatmap1}) {
        for (size_t row = 0; row * rowLength < map->size(); ++row)
            text += CountsLine(std::span(*map).subspan(row * rowLength, rowLength));
        text += "\n\n\n";
    }
    for (size_t i = 0; i < flows.size(); ++i) {
        text += engine::ToText(flows[i]) + ",";
        const bool isEndOfRow = (i + 1) % (rowLength * Actions) == 0;
        if (isEndOfRow) text += "\n";
    }
    engine::files::Write(filename, text);
}

}  // namespace HeatMapProcessor
