#include "client/venue/seats/HeatMapProcessor.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/device/Files.h"

namespace HeatMapProcessor {

namespace {
constexpr float Ground = -0.1f;
}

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

void HeatMapProcessor::receiveHeatmap(const std::vector<int32_t>& heatmaplocal, int wl, int hl) {
    if (!inited) return engine::LogError("Ignoring a heat map that arrived before the floor was set up");
    if (wl < 0 || hl < 0 || heatmaplocal.size() < static_cast<size_t>(wl) * static_cast<size_t>(hl))
        return engine::LogError("Ignoring a heat map of {0} by {1} cells that has only {2} values", wl, hl,
                                heatmaplocal.size());
    std::fill(flows.begin(), flows.end(), 0);
    const int row = static_cast<int>(ycamera / gridsize) - hl / 2;
    const int column = static_cast<int>(xcamera / gridsize) - wl / 2;
    for (int i = 0; i < hl; ++i) {
        for (int j = 0; j < wl; ++j) {
            const int x = column + j, y = row + i;
            if (x < 0 || y < 0 || x >= width || y >= width) continue;
            heatmap1[static_cast<size_t>(x + width * y)] = heatmaplocal[static_cast<size_t>(i * wl + j)];
        }
    }
    if (startStatus > 0) return MakeFlows();
    for (int32_t cell = 0; cell < width * width; ++cell)
        Flow(cell, Newcomer) = heatmap1[static_cast<size_t>(cell)];
    startStatus = 1;
}

void HeatMapProcessor::MakeFlows() {
    std::vector<int32_t> counts = heatmap1;
    int32_t arrivals = std::accumulate(heatmap1.begin(), heatmap1.end(), 0) -
                       std::accumulate(heatmap0.begin(), heatmap0.end(), 0);
    while (arrivals >= 1) {
        for (int32_t cell = 0; cell < width * width; ++cell) {
            const auto c = static_cast<size_t>(cell);
            if (counts[c] <= heatmap0[c]) continue;
            --counts[c];
            ++Flow(cell, Newcomer);
            --arrivals;
        }
    }
    Balance(counts);
}

/// Compares `counts` with the previous heat map, cell by cell. Sends surplus people to the next cells on the
/// right and below, and takes missing people from there. Adds these moves to `flows`.
void HeatMapProcessor::Balance(std::vector<int32_t>& counts) {
    for (int32_t cell = 0; cell < width * width; ++cell) {
        const int32_t difference = counts[static_cast<size_t>(cell)] - heatmap0[static_cast<size_t>(cell)];
        const bool lastColumn = cell % width == width - 1, lastRow = cell / width == width - 1;
        if (difference == 0 || (lastColumn && lastRow)) continue;
        const int32_t down = lastRow ? 0 : lastColumn ? difference : difference / 2;
        const int32_t right = difference - down;
        if (!lastColumn) {
            counts[static_cast<size_t>(cell + 1)] += right;
            (difference > 0 ? Flow(cell + 1, FromLeft) : Flow(cell, FromRight)) += std::abs(right);
        }
        if (!lastRow) {
            counts[static_cast<size_t>(cell + width)] += down;
            (difference > 0 ? Flow(cell + width, FromAbove) : Flow(cell, FromBelow)) += std::abs(down);
        }
    }
}

void HeatMapProcessor::updateActions(std::vector<int32_t>& actions, std::vector<animatorStatus>& status,
                                     std::vector<PositionInfo>& poses, int) {
    if (!inited || startStatus != 1) return;
    startStatus = 2;
    const size_t people = std::min({actions.size(), status.size(), poses.size()});
    size_t person = 0;
    for (int32_t cell = 0; cell < width * width; ++cell) {
        const auto within = [&](int32_t place) {
            return engine::Random::Range(gridsize * static_cast<float>(place),
                                         gridsize * static_cast<float>(place + 1));
        };
        for (int32_t n = Flow(cell, Newcomer); n > 0; --n, ++person) {
            if (person == people) return;
            actions[person] = Newcomer;
            status[person].active = true;
            const float x = within(cell % width);
            poses[person].currPos = poses[person].targetPos = {x, Ground, within(cell / width)};
        }
    }
}

void HeatMapProcessor::updateAction(int32_t& action, bool&, const PositionInfo& pose, int) {
    if (inited && startStatus > 1) getAction(action, pose);
}

void HeatMapProcessor::getAction(int32_t& action, const PositionInfo& pose) {
    const int x = static_cast<int>(pose.currPos.x / gridsize),
              y = static_cast<int>(pose.currPos.z / gridsize);
    if (!inited || x < 0 || y < 0 || x >= width || y >= width) return;
    for (int32_t kind = FromBelow; kind < Actions; ++kind) {
        int32_t& count = Flow(x + width * y, static_cast<Action>(kind));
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
        pose.currPos = pose.targetPos = {x, Ground, static_cast<float>(engine::Random::Range(0, 100))};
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
    const auto side = static_cast<size_t>(width);
    for (const auto* map : {&heatmap0, &heatmap1}) {
        for (size_t row = 0; row * side < map->size(); ++row)
            text += CountsLine(std::span(*map).subspan(row * side, side));
        text += "\n\n\n";
    }
    for (size_t i = 0; i < flows.size(); ++i) {
        text += engine::ToText(flows[i]) + ",";
        if ((i + 1) % (side * Actions) == 0) text += "\n";
    }
    engine::files::Write(filename, text);
}

}  // namespace HeatMapProcessor
