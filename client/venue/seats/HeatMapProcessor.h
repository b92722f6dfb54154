#pragma once

#include <string>
#include <vector>

#include "client/venue/seats/Seats.h"

namespace HeatMapProcessor {

/// What RegionMapProcessor is for seats, for people who walk about an open floor of square cells: from one
/// heat map to the next it works out who has to walk from which cell into which, and who is new. Main thread
/// only.
///
/// Cells count row by row. Actions 0 to 3 bring a person in from the cell below, left, above and right, 4 is
/// a newcomer, 5 stays. Only downloaded modules use it.
class HeatMapProcessor {
public:
    enum Action { FromBelow = 0, FromLeft, FromAbove, FromRight, Newcomer, Idle, Actions };

    static HeatMapProcessor& instance();

    bool inited = false;
    /// Cells a side.
    int32_t width = 10;
    /// Metres a side of a cell.
    float gridsize = 10;
    /// Before and now.
    std::vector<int32_t> heatmap0, heatmap1;
    /// For each cell how many have to arrive in which way.
    std::vector<int32_t> flows;
    /// 1 from the first heat map on, 2 once its people have places.
    int32_t startStatus = 0;
    float xcamera = 0, ycamera = 0;

    void init();
    void SetCameraPose(float x, float y);
    /// A patch of head counts around the camera's cell. What lies outside the floor is left out.
    void receiveHeatmap(const std::vector<int32_t>& heatmaplocal, int wl, int hl);
    /// The heat map that holds now is the one before the next.
    void cycleHeatmap() { heatmap0 = heatmap1; }

    /// Gives the people of the first heat map their places, once.
    void updateActions(std::vector<int32_t>& actions, std::vector<animatorStatus>& status,
                       std::vector<PositionInfo>& poses, int groupid);
    void updateAction(int32_t& action, bool& active, const PositionInfo& pose, int groupid);
    /// The next action that the person's cell has to give; without one it stays as it is.
    void getAction(int32_t& action, const PositionInfo& pose);
    void getActions(std::vector<int32_t>& actionlist, const std::vector<PositionInfo>& poslist);
    void getActionsIdle(std::vector<int32_t>& actionlist);

    /// People anywhere on the floor, standing.
    void TestAction(std::vector<int32_t>& actions, std::vector<PositionInfo>& poses);
    void InitTest();
    void PrintFlow(const std::string& filename) const;

private:
    int32_t& Flow(int32_t cell, Action action) { return flows[static_cast<size_t>(cell * Actions + action)]; }
    void MakeFlows();
    void Balance(std::vector<int32_t>& counts);

    int32_t N_test = 0;
    std::vector<int32_t> flows0_test;
    float gridsize_test = 0, anchorx_test = 0, anchory_test = 0;
};

}  // namespace HeatMapProcessor
