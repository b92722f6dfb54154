#include "client/venue/seats/Seats.h"

namespace {

/// Venues keep their points by name.
engine::JsonData Point(const engine::Vector3& point) {
    engine::JsonData json = engine::JsonData::Object();
    json["x"] = point.x;
    json["y"] = point.y;
    json["z"] = point.z;
    return json;
}

}  // namespace

stSeats stSeats::CreateFromJSON(std::string_view jsonString) {
    return engine::FromJson<stSeats>(engine::JsonData::Parse(jsonString));
}

std::string stSeats::toJson() const {
    engine::JsonData json = engine::ToJson(*this);
    for (size_t i = 0; i < seats.size(); ++i) {
        engine::JsonData& seat = json["seats"][i];
        seat["pos"] = Point(seats[i].pos);
        seat["posEn"] = Point(seats[i].posEn);
        seat["posEx"] = Point(seats[i].posEx);
        seat["dirToCenter"] = Point(seats[i].dirToCenter);
    }
    return json.Write();
}

std::string CountsLine(std::span<const int32_t> counts) {
    std::string line;
    for (const int32_t count : counts) line += engine::ToText(count) + "  ";
    return line + "\n";
}
