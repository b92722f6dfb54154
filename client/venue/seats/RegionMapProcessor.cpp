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
constexpr int EnterEnds = 29, GoOutEnds = 63;
}

void RegionMapProcessor::init(const std::string&) {
    if (!inited) SetSeats(CustomSeats::generateSeatsNewConference(48, 46, 46, 13));
}

void RegionMapProcessor::SetSeatFromString(std::string_view datastring) {
    const engine::Asset<engine::TextFile> file =
        datastring.empty() ? engine::Resources::Load<engine::TextFile>("params/seatlist") : nullptr;
    try {
        stSeats list = stSeats::CreateFromJSON(file ? file->Text() : datastring);
        SetSeats(std::move(list.seats), list.length);
    } catch (const engine::JsonError& error) {
        engine::LogError("Can't read the list of seats: {0}", error.what());
    }
}

std::vector<stSeat> RegionMapProcessor::generateCircleSeats(float R1, float R2, float dR, float seatSize,
                                                            float Y1, float Y2, float regionTheta) {
    SetSeats(CustomSeats::generateCircleSeats(R1, R2, dR, seatSize, Y1, Y2, regionTheta),
             regionTheta > 0 ? static_cast<int32_t>(std::min(360 / regionTheta, 1e6f)) : 0);
    return seats;
}

void RegionMapProcessor::SetSeats(std::vector<stSeat> list, int32_t regions) {
    std::erase_if(list, [](const stSeat& seat) { return seat.rid < 0; });
    std::stable_sort(list.begin(), list.end(),
                     [](const stSeat& a, const stSeat& b) { return a.rid < b.rid; });
    // Limit the number of regions: an invalid number in the list could otherwise use up all memory.
    constexpr int32_t MostRegions = 1 << 16;
    while (!list.empty() && list.back().rid >= MostRegions) list.pop_back();
    seats = std::move(list);
    length = std::max(std::clamp(regions, 0, MostRegions), seats.empty() ? 0 : seats.back().rid + 1);

    m_ranges.assign(static_cast<size_t>(length), {});
    for (int32_t i = 0; i < static_cast<int32_t>(seats.size()); ++i) {
        stSeat& seat = seats[static_cast<size_t>(i)];
        seat.id = i;
        seat.occupied = false;
        Range& range = m_ranges[static_cast<size_t>(seat.rid)];
        if (range.end == 0) range.begin = i;
        range.end = i + 1;
    }
    m_deck.resize(seats.size());
    std::iota(m_deck.begin(), m_deck.end(), 0);
    for (const Range& range : m_ranges)
        engine::Random::Shuffle(std::span(m_deck).subspan(static_cast<size_t>(range.begin),
                                                          static_cast<size_t>(range.end - range.begin)));
    heatmap0.assign(static_cast<size_t>(length), 0);
    heatmap1 = heatmap0;
    m_tokens.assign(static_cast<size_t>(FlowKinds * m_timeGroups * length), 0);
    m_hasHeatMap = false;
    inited = true;
}

const RegionMapProcessor::Range* RegionMapProcessor::FindRegion(int groupid) const {
    return groupid >= 0 && groupid < length ? &m_ranges[static_cast<size_t>(groupid)] : nullptr;
}

const stSeat* RegionMapProcessor::GetASeat(int groupid, int idx) const {
    const Range* region = FindRegion(groupid);
    if (!region || idx < 0 || idx >= region->end - region->begin) return nullptr;
    return &seats[static_cast<size_t>(m_deck[static_cast<size_t>(region->begin + idx)])];
}

std::span<const stSeat> RegionMapProcessor::GetSeats(int groupid) const {
    const Range* region = FindRegion(groupid);
    if (!region) return {};
    return std::span(seats).subspan(static_cast<size_t>(region->begin),
                                    static_cast<size_t>(region->end - region->begin));
}

int32_t& RegionMapProcessor::Tokens(int32_t region, Flow kind, int32_t group) {
    return m_tokens[static_cast<size_t>((FlowKinds * region + kind) * m_timeGroups + group)];
}

void RegionMapProcessor::SetTokens(int32_t region, Flow kind, int32_t count) {
    for (int32_t group = 0; group < m_timeGroups; ++group)
        Tokens(region, kind, group) = count / m_timeGroups + (group < count % m_timeGroups ? 1 : 0);
}

bool RegionMapProcessor::TakeToken(int32_t region, Flow kind, int32_t group) {
    int32_t& tokens = Tokens(region, kind, group);
    if (tokens <= 0) return false;
    --tokens;
    return true;
}

void RegionMapProcessor::receiveHeatmap(std::span<const int32_t> heatmap,
                                        std::span<const int32_t> actionmap) {
    if (!inited) return engine::LogError("in receiveHeatmap1 inited == false");
    if (std::min(heatmap.size(), actionmap.size()) < static_cast<size_t>(length))
        return engine::LogError("Ignoring a heat map with values for {0} of {1} regions", heatmap.size(),
                                length);
    m_hasHeatMap = true;
    std::fill(m_tokens.begin(), m_tokens.end(), 0);
    std::fill(heatmap0.begin(), heatmap0.end(), 0);
    for (const stSeat& seat : seats) heatmap0[static_cast<size_t>(seat.rid)] += seat.occupied;
    for (int32_t region = 0; region < length; ++region) {
        const auto r = static_cast<size_t>(region);
        heatmap1[r] = heatmap[r];
        // Limit the head count, since a heat map may ask for more people than there are seats, or for fewer
        // than 0.
        const int32_t wanted = std::clamp(heatmap[r], 0, m_ranges[r].end - m_ranges[r].begin) - heatmap0[r];
        SetTokens(region, wanted >= 0 ? Coming : Leaving, std::abs(wanted));
        SetTokens(region, Applause, std::max(actionmap[r], 0));
    }
}

void RegionMapProcessor::updateAction(animatorStatus& status, PositionInfo& pose, bool ifFirstUpdateAction) {
    if (!inited) return engine::LogError("in updateAction inited == false");
    if (status.seatId < 0 || status.seatId >= static_cast<int32_t>(seats.size())) {
        status.curState = HumanState::Empty;
        return;
    }
    stSeat& seat = seats[static_cast<size_t>(status.seatId)];
    const int32_t group = (status.timegroup % m_timeGroups + m_timeGroups) % m_timeGroups;
    const auto walk = [&](HumanState state, const engine::Vector3& from, const engine::Vector3& to, int ends,
                          int repeats) {
        status.curState = state;
        pose.currPos = pose.realtimePos = from;
        pose.targetPos = to;
        status.targetptr = ends;
        status.stack = status.stacki = repeats;
    };

    if (status.curState == HumanState::Empty || status.curState == HumanState::GoOut) {
        if (!TakeToken(seat.rid, Coming, group)) {
            status.curState = HumanState::Empty;
            return;
        }
        seat.occupied = true;
        if (!ifFirstUpdateAction) {
            walk(HumanState::Enter, seat.posEn, seat.pos, EnterEnds, seat.ncycleEn);
            status.playtoend = true;
            return;
        }
    } else if (TakeToken(seat.rid, Leaving, group)) {
        seat.occupied = false;
        return walk(HumanState::GoOut, seat.pos, seat.posEx, GoOutEnds, seat.ncycleEx);
    }
    pose.currPos = pose.realtimePos = pose.targetPos = seat.pos;
    status.curState = TakeToken(seat.rid, Applause, group) ? HumanState::Applaud : HumanState::Sitting;
}

void RegionMapProcessor::reshuffle(std::vector<int32_t>& deck) { engine::Random::Shuffle(deck); }

void RegionMapProcessor::PrintFlow(const std::string& filename) const {
    std::string text = CountsLine(heatmap0) + "\n\n" + CountsLine(heatmap1) + "\n\n\n";
    for (int32_t region = 0; region < length; ++region) {
        for (int32_t kind = 0; kind < FlowKinds; ++kind)
            text +=
                engine::ToText(m_tokens[static_cast<size_t>((FlowKinds * region + kind) * m_timeGroups)]) +
                ",";
        text += "\n";
    }
    engine::files::Write(filename, text);
}

}  // namespace RegionMapProcessor
