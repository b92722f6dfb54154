#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "client/venue/seats/CustomSeats.h"
#include "client/venue/seats/Seats.h"

namespace RegionMapProcessor {

/// Moves an audience towards the head counts that the server publishes.
///
/// The server says only how many people should be in each region, and how many should clap. What that changes
/// becomes tokens: so many may come in, so many leave, so many clap. Whoever draws the people asks for each
/// one's next state when the last is over, and every answer uses up a token. Main thread only.
class RegionMapProcessor {
public:
    /// What a token allows.
    enum Flow { Applause = 2, Coming = 4, Leaving = 5, FlowKinds = 6 };

    bool inited = false;
    /// The number of regions.
    int32_t length = 0;
    /// Who sits there, counted when a heat map arrives; and who should.
    std::vector<int32_t> heatmap0, heatmap1;
    /// All seats, region by region.
    std::vector<stSeat> seats;

    /// The conference hall, once. The text isn't used; see SetSeatFromString.
    void init(const std::string& seatdatastring = {});
    /// Another layout, as stSeats has it; without a text the one in "params/seatlist". Everybody is gone
    /// then. A text that can't be read is logged and changes nothing.
    void SetSeatFromString(std::string_view datastring = {});
    /// The same from a list. There are at least so many regions, though nobody sits in the last.
    void SetSeats(std::vector<stSeat> list, int32_t regions = 0);

    /// Rings of seats, as CustomSeats has them: with aisles as a list, without as the new layout.
    static std::vector<stSeat> generateCircleSeats(const std::vector<float>& Rs, float dR, float seatSize,
                                                   const std::vector<float>& Ys, float regionTheta,
                                                   float thetaseg, int& flowlength) {
        return CustomSeats::generateCircleSeats(Rs, dR, seatSize, Ys, regionTheta, thetaseg, flowlength);
    }
    std::vector<stSeat> generateCircleSeats(float R1, float R2, float dR, float seatSize, float Y1, float Y2,
                                            float regionTheta);

    /// The region's seats in a random order, each once; none past the last.
    const stSeat* GetASeat(int groupid, int idx) const;
    std::span<const stSeat> GetSeats(int groupid) const;
    /// The numbers of all seats, shuffled within each region.
    const std::vector<int32_t>& Deck() const { return m_deck; }

    /// The wanted head counts and how many of them clap, region by region. What the last heat map still
    /// allowed is forgotten. One that is too short is logged and changes nothing.
    void receiveHeatmap(std::span<const int32_t> heatmap, std::span<const int32_t> actionmap);
    /// There was a heat map for these seats. Before that nobody can know whether to come.
    bool Told() const { return m_told; }
    /// The person's next state and move. The first time people sit at once, without coming in.
    void updateAction(animatorStatus& status, PositionInfo& pose, bool ifFirstUpdateAction);

    /// Any order of the whole list.
    static void reshuffle(std::vector<int32_t>& deck);
    /// Seats and tokens as text, for people who look for a fault.
    void PrintFlow(const std::string& filename) const;

private:
    struct Range {
        int32_t begin = 0, end = 0;
    };

    int32_t& Tokens(int32_t region, Flow kind, int32_t group);
    void Deal(int32_t region, Flow kind, int32_t count);
    /// Uses one up when there is one.
    bool Take(int32_t region, Flow kind, int32_t group);
    const Range* FindRegion(int groupid) const;

    /// People of one group share tokens.
    int32_t m_timeGroups = 1;
    bool m_told = false;
    std::vector<int32_t> m_flows;
    std::vector<int32_t> m_deck;
    std::vector<Range> m_ranges;
};

}  // namespace RegionMapProcessor
