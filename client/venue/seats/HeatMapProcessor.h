#pragma once

#include <string>
#include <vector>

#include "client/venue/seats/Seats.h"

namespace HeatMapProcessor {

/// Moves people on an open floor, as RegionMapProcessor does for people on seats. The floor consists of
/// square cells, and a heat map contains the number of people in each cell. From two successive heat maps,
/// this class finds out how many people have to walk from which cell to which, and how many are new. Main
/// thread only.
///
/// Cells are numbered row by row. An Action tells how a person gets into their cell: from the cell below,
/// left, above or right, or as a newcomer on the floor. With `Idle`, the person stays. Only downloaded
/// modules use this class.
class HeatMapProcessor {
public:
    enum Action { FromBelow = 0, FromLeft, FromAbove, FromRight, Newcomer, Idle, Actions };
    /// `HeatMapArrived` lasts until updateActions() has placed the people of the first heat map on the floor.
    enum StartStatus { NoHeatMap = 0, HeatMapArrived = 1, PeoplePlaced = 2 };

    static HeatMapProcessor& instance();

    bool inited = false;
    /// Number of cells along each side of the floor.
    int32_t width = 10;
    /// Width of a cell in metres.
    float gridsize = 10;
    /// Number of people in each cell: `heatmap0` is the previous heat map, `heatmap1` the current one.
    std::vector<int32_t> heatmap0, heatmap1;
    /// For each cell and each Action, the number of people who still have to perform that Action.
    std::vector<int32_t> flows;
    /// What has happened to the first heat map: a StartStatus.
    int32_t startStatus = NoHeatMap;
    float xcamera = 0, ycamera = 0;

    /// Sets up the floor: nobody is there, and nobody has to move. Later calls do nothing.
    void init();
    void SetCameraPose(float x, float y);
    /// Sets the head counts of the cells around the camera's cell, row by row. Ignores cells outside the
    /// floor. Finds out who has to walk where, so that the floor gets these counts.
    void receiveHeatmap(const std::vector<int32_t>& headCounts, int columns, int rows);
    /// Makes the current heat map the previous one. Call this before the next heat map arrives.
    void cycleHeatmap() { heatmap0 = heatmap1; }

    /// Places the people of the first heat map at random positions in their cells. Later calls do nothing.
    void updateActions(std::vector<int32_t>& actions, std::vector<animatorStatus>& status,
                       std::vector<PositionInfo>& poses, int groupid);
    /// Calls getAction(), but only after updateActions() has placed the people of the first heat map.
    void updateAction(int32_t& action, bool& active, const PositionInfo& pose, int groupid);
    /// Sets `action` to what the person at `pose` does next. Chooses an Action whose count in `flows` isn't 0
    /// for the person's cell, the square of the floor where they stand, and reduces that count by 1. If all
    /// counts are 0, leaves `action` unchanged.
    void getAction(int32_t& action, const PositionInfo& pose);
    void getActions(std::vector<int32_t>& actionlist, const std::vector<PositionInfo>& poslist);
    void getActionsIdle(std::vector<int32_t>& actionlist);

    /// For development: places everybody at random on a floor of 100 by 100 metres, where they stay.
    void TestAction(std::vector<int32_t>& actions, std::vector<PositionInfo>& poses);
    /// For development: creates a floor of 10 by 10 cells, to each of which two people come. Nothing in the
    /// client reads it.
    void InitTest();
    /// For debugging: writes both heat maps and `flows` to a file.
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
