#include "client/venue/seats/RegionMapProcessor.h"

#include <algorithm>
#include <numeric>

#include "engine/assets/AssetKinds.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/device/Files.h"

namespace RegionMapProcessor {

namespace {

/// Frames at which the walk cycles of coming and leaving people end.
constexpr int LastEnterFrame = 29, LastGoOutFrame = 63;

/// Lets a person walk from one point to another. `lastFrame`: the frame at which each animation cycle ends.
/// `repetitions`: how often the cycle is repeated.
void StartWalk(animatorStatus& status, PositionInfo& pose, const engine::Vector3& from,
               const engine::Vector3& to, int lastFrame, int repetitions) {
    pose.currPos = pose.realtimePos = from;
    pose.targetPos = to;
    status.targetptr = lastFrame;
    // `stack` is the total number of repetitions, `stacki` how many are left.
    status.stack = status.stacki = repetitions;
}

}  // namespace

void RegionMapProcessor::init(const std::string& /*seatList*/) {
    constexpr int Regions = 48, Rows = 46, Columns = 46;
    constexpr float SeatSpacing = 13;
    if (!inited) SetSeats(CustomSeats::generateSeatsNewConference(Regions, Rows, Columns, SeatSpacing));
}

void RegionMapProcessor::SetSeatFromString(std::string_view json) {
    const auto file = json.empty() ? engine::Resources::Load<engine::TextFile>("params/seatlist") : nullptr;
    if (file) json = file->Text();
    try {
        stSeats list = stSeats::CreateFromJSON(json);
        SetSeats(std::move(list.seats), list.length);
    } catch (const engine::JsonError& error) {
        engine::LogError("Can't read the list of seats: {0}", error.what());
    }
}

std::vector<stSeat> RegionMapProcessor::generateCircleSeats(float innerRadius, float outerRadius,
                                                            float ringDistance, float seatSize,
                                                            float innerHeight, float outerHeight,
                                                            float regionAngle) {
    // Limit the number of regions: with a tiny angle, it would be too large for an integer.
    const int32_t regions = regionAngle > 0 ? static_cast<int32_t>(std::min(360 / regionAngle, 1e6f)) : 0;
    SetSeats(CustomSeats::generateCircleSeats(innerRadius, outerRadius, ringDistance, seatSize, innerHeight,
                                              outerHeight, regionAngle),
             regions);
    return seats;
}

void RegionMapProcessor::SetSeats(std::vector<stSeat> list, int32_t regions) {
    // Limit the number of regions: an invalid number in the list could otherwise use up all memory.
    constexpr int32_t MostRegions = 1 << 16;
    std::erase_if(list, [](const stSeat& seat) { return seat.rid < 0 || seat.rid >= MostRegions; });
    std::ranges::stable_sort(list, {}, &stSeat::rid);
    seats = std::move(list);
    const int32_t regionsWithSeats = seats.empty() ? 0 : seats.back().rid + 1;
    length = std::max(std::clamp(regions, 0, MostRegions), regionsWithSeats);

    NumberSeats();
    ShuffleSeats();
    ResetHeatMap();
    inited = true;
}

/// Numbers all seats, which must be sorted by region, and finds the range of each region.
void RegionMapProcessor::NumberSeats() {
    m_ranges.assign(static_cast<size_t>(length), {});
    for (int32_t i = 0; i < static_cast<int32_t>(seats.size()); ++i) {
        stSeat& seat = seats[static_cast<size_t>(i)];
        seat.id = i;
        seat.occupied = false;
        Range& range = m_ranges[static_cast<size_t>(seat.rid)];
        const bool isFirstOfRegion = range.end == 0;
        if (isFirstOfRegion) range.begin = i;
        range.end = i + 1;
    }
}

/// Shuffles the order in which people get the seats of each region, so that they are spread over the region.
void RegionMapProcessor::ShuffleSeats() {
    m_shuffledSeats.resize(seats.size());
    std::iota(m_shuffledSeats.begin(), m_shuffledSeats.end(), 0);
    for (const Range& range : m_ranges)
        engine::Random::Shuffle(
            std::span(m_shuffledSeats)
                .subspan(static_cast<size_t>(range.begin), static_cast<size_t>(range.end - range.begin)));
}

/// Sets the head counts and tokens of all regions to 0, as if receiveHeatmap() had never been called.
void RegionMapProcessor::ResetHeatMap() {
    // `length` is the number of regions.
    heatmap0.assign(static_cast<size_t>(length), 0);
    heatmap1 = heatmap0;
    m_tokens.assign(static_cast<size_t>(FlowKinds * m_timeGroups * length), 0);
    m_hasHeatMap = false;
}

const RegionMapProcessor::Range* RegionMapProcessor::FindRegion(int groupid) const {
    return groupid >= 0 && groupid < length ? &m_ranges[static_cast<size_t>(groupid)] : nullptr;
}

const stSeat* RegionMapProcessor::GetASeat(int groupid, int idx) const {
    const Range* region = FindRegion(groupid);
    if (!region || idx < 0 || idx >= region->end - region->begin) return nullptr;
    return &seats[static_cast<size_t>(m_shuffledSeats[static_cast<size_t>(region->begin + idx)])];
}

std::span<const stSeat> RegionMapProcessor::GetSeats(int groupid) const {
    const Range* region = FindRegion(groupid);
    if (!region) return {};
    return std::span(seats).subspan(static_cast<size_t>(region->begin),
                                    static_cast<size_t>(region->end - region->begin));
}

int32_t& RegionMapProcessor::Tokens(int32_t region, Flow kind, int32_t timeGroup) {
    return m_tokens[static_cast<size_t>((FlowKinds * region + kind) * m_timeGroups + timeGroup)];
}

/// Distributes `count` tokens evenly among the time groups of a region. Each token lets one person clap, come
/// or leave.
void RegionMapProcessor::SetTokens(int32_t region, Flow kind, int32_t count) {
    for (int32_t timeGroup = 0; timeGroup < m_timeGroups; ++timeGroup) {
        // The first groups share the remainder.
        const bool getsOneMore = timeGroup < count % m_timeGroups;
        Tokens(region, kind, timeGroup) = count / m_timeGroups + (getsOneMore ? 1 : 0);
    }
}

/// Uses up a token, which lets one person of a region's time group clap, come or leave. Returns false if
/// there is none left.
bool RegionMapProcessor::TakeToken(int32_t region, Flow kind, int32_t timeGroup) {
    int32_t& tokens = Tokens(region, kind, timeGroup);
    if (tokens <= 0) return false;
    --tokens;
    return true;
}

void RegionMapProcessor::receiveHeatmap(std::span<const int32_t> headCounts,
                                        std::span<const int32_t> clapping) {
    if (!inited) return engine::LogError("in receiveHeatmap1 inited == false");
    if (std::min(headCounts.size(), clapping.size()) < static_cast<size_t>(length))
        return engine::LogError("Ignoring a heat map with values for {0} of {1} regions", headCounts.size(),
                                length);
    m_hasHeatMap = true;
    std::fill(m_tokens.begin(), m_tokens.end(), 0);

    // Count the people who are there now.
    std::fill(heatmap0.begin(), heatmap0.end(), 0);
    for (const stSeat& seat : seats) heatmap0[static_cast<size_t>(seat.rid)] += seat.occupied;

    for (int32_t region = 0; region < length; ++region) {
        const auto r = static_cast<size_t>(region);
        heatmap1[r] = headCounts[r];
        // Limit the head count, since a heat map may ask for more people than there are seats, or for fewer
        // than 0.
        const int32_t seatCount = m_ranges[r].end - m_ranges[r].begin;
        const int32_t missingPeople = std::clamp(headCounts[r], 0, seatCount) - heatmap0[r];
        SetTokens(region, missingPeople >= 0 ? Coming : Leaving, std::abs(missingPeople));
        SetTokens(region, Applause, std::max(clapping[r], 0));
    }
}

void RegionMapProcessor::updateAction(animatorStatus& status, PositionInfo& pose, bool isFirstUpdate) {
    if (!inited) return engine::LogError("in updateAction inited == false");
    const bool hasSeat = status.seatId >= 0 && status.seatId < static_cast<int32_t>(seats.size());
    if (!hasSeat) {
        status.curState = HumanState::Empty;
        return;
    }

    stSeat& seat = seats[static_cast<size_t>(status.seatId)];
    // A person's time group can be any number, also a negative one. Map it to a group that gets tokens.
    const int32_t timeGroup = (status.timegroup % m_timeGroups + m_timeGroups) % m_timeGroups;

    // receiveHeatmap() has made a token for each person who is to come, leave or clap. Who gets one does so.
    const bool isAway = status.curState == HumanState::Empty || status.curState == HumanState::GoOut;
    const bool comes = isAway && TakeToken(seat.rid, Coming, timeGroup);
    const bool leaves = !isAway && TakeToken(seat.rid, Leaving, timeGroup);
    if (comes) seat.occupied = true;
    if (leaves) seat.occupied = false;

    if (isAway && !comes) {
        status.curState = HumanState::Empty;
    } else if (leaves) {
        status.curState = HumanState::GoOut;
        StartWalk(status, pose, seat.pos, seat.posEx, LastGoOutFrame, seat.ncycleEx);
    } else if (comes && !isFirstUpdate) {
        status.curState = HumanState::Enter;
        StartWalk(status, pose, seat.posEn, seat.pos, LastEnterFrame, seat.ncycleEn);
        // After the last walk cycle, also play the frames behind `LastEnterFrame`.
        status.playtoend = true;
    } else {
        // The person stays on the seat. In the first update, people who come also sit at once.
        pose.currPos = pose.realtimePos = pose.targetPos = seat.pos;
        const bool claps = TakeToken(seat.rid, Applause, timeGroup);
        status.curState = claps ? HumanState::Applaud : HumanState::Sitting;
    }
}

void RegionMapProcessor::reshuffle(std::vector<int32_t>& deck) { engine::Random::Shuffle(deck); }

void RegionMapProcessor::PrintFlow(const std::string& filename) const {
    std::string text = CountsLine(heatmap0) + "\n\n" + CountsLine(heatmap1) + "\n\n\n";
    for (int32_t region = 0; region < length; ++region) {
        for (int32_t kind = 0; kind < FlowKinds; ++kind) {
            // Each person who still has to act has a token. All tokens are in the first time group, since
            // `m_timeGroups` is always 1.
            const auto firstGroup = static_cast<size_t>((FlowKinds * region + kind) * m_timeGroups);
            text += engine::ToText(m_tokens[firstGroup]) + ",";
        }
        text += "\n";
    }
    engine::files::Write(filename, text);
}

}  // namespace RegionMapProcessor
