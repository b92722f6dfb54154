#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "client/venue/seats/CustomSeats.h"
#include "client/venue/seats/Seats.h"

namespace RegionMapProcessor {

/// Adapts an audience to the head counts that the server publishes.
///
/// The server only says how many people should be in each region, and how many of them should clap. The
/// difference from the current audience becomes tokens: each one lets one person come, leave or clap. The
/// code that draws people calls updateAction() whenever a person's state has ended, which uses up a token.
/// Main thread only.
class RegionMapProcessor {
public:
    /// Kinds of tokens. Each token lets one person clap, come or leave.
    enum Flow { Applause = 2, Coming = 4, Leaving = 5, FlowKinds = 6 };

    bool inited = false;
    /// The number of regions.
    int32_t length = 0;
    /// Number of people in each region. `heatmap0`: the actual numbers at the last receiveHeatmap() call.
    /// `heatmap1`: the numbers that this call has asked for.
    std::vector<int32_t> heatmap0, heatmap1;
    /// All seats, sorted by region.
    std::vector<stSeat> seats;

    /// Creates the seats of the conference hall, unless there are seats already. `seatList` is ignored: use
    /// SetSeatFromString() for other layouts.
    void init(const std::string& seatList = {});
    /// Replaces all seats with those in `json`, the JSON text of an stSeats. If it's empty, loads the
    /// resource "params/seatlist". All seats are free afterwards. If the text is invalid, logs an error and
    /// changes nothing.
    void SetSeatFromString(std::string_view json = {});
    /// Replaces all seats. There are at least `regions` regions afterwards, even if the last ones have no
    /// seats.
    void SetSeats(std::vector<stSeat> list, int32_t regions = 0);

    /// Returns seats in concentric rings with aisles. CustomSeats explains the parameters.
    static std::vector<stSeat> generateCircleSeats(const std::vector<float>& radii, float ringDistance,
                                                   float seatSize, const std::vector<float>& heights,
                                                   float sectorAngle, float aisleAngle, int& regionCount) {
        return CustomSeats::generateCircleSeats(radii, ringDistance, seatSize, heights, sectorAngle,
                                                aisleAngle, regionCount);
    }
    /// Replaces all seats with new ones, and returns these. They form concentric rings without aisles.
    /// CustomSeats explains the parameters.
    std::vector<stSeat> generateCircleSeats(float innerRadius, float outerRadius, float ringDistance,
                                            float seatSize, float innerHeight, float outerHeight,
                                            float regionAngle);

    /// Returns the seat at index `idx` in the shuffled list of a region's seats, or null if there is no such
    /// seat.
    const stSeat* GetASeat(int groupid, int idx) const;
    /// Returns the seats of the region `groupid`; empty if there is no such region.
    std::span<const stSeat> GetSeats(int groupid) const;
    /// Returns the indices of all seats, shuffled within each region.
    const std::vector<int32_t>& ShuffledSeats() const { return m_shuffledSeats; }

    /// Sets how many people should be in each region (`headCounts`), and how many of them should clap
    /// (`clapping`). Discards what is left to do from the previous heat map. updateAction() then lets people
    /// come, leave and clap. If a list is too short, logs an error and changes nothing.
    void receiveHeatmap(std::span<const int32_t> headCounts, std::span<const int32_t> clapping);
    /// Returns whether receiveHeatmap() has been called since the seats were set. Before that, it isn't known
    /// how many people should be there.
    bool HasHeatMap() const { return m_hasHeatMap; }
    /// Chooses the person's next state, and where they walk. If `isFirstUpdate` is true, people who come are
    /// seated at once, instead of walking to their seats.
    void updateAction(animatorStatus& status, PositionInfo& pose, bool isFirstUpdate);

    /// Shuffles the whole list.
    static void reshuffle(std::vector<int32_t>& deck);
    /// For debugging: writes the head counts to a file, and how many people in each region still have to
    /// clap, come or leave.
    void PrintFlow(const std::string& filename) const;

private:
    /// The seats of a region: the index of the first one in `seats`, and of the first one behind them.
    struct Range {
        int32_t begin = 0, end = 0;
    };

    /// Returns how many tokens of this kind are left for a time group of a region.
    int32_t& Tokens(int32_t region, Flow kind, int32_t timeGroup);
    void SetTokens(int32_t region, Flow kind, int32_t count);
    bool TakeToken(int32_t region, Flow kind, int32_t timeGroup);
    const Range* FindRegion(int groupid) const;
    void NumberSeats();
    void ShuffleSeats();
    void ResetHeatMap();

    /// Number of time groups. People of different groups act at different times, and each group gets its
    /// share of `m_tokens`.
    int32_t m_timeGroups = 1;
    bool m_hasHeatMap = false;
    /// Number of tokens for each region, kind and time group; see Tokens().
    std::vector<int32_t> m_tokens;
    std::vector<int32_t> m_shuffledSeats;
    /// The seats of each region.
    std::vector<Range> m_ranges;
};

}  // namespace RegionMapProcessor
