#include "client/venue/seats/Seats.h"

namespace {

/// Writes a point as an object with x, y and z, as in the files of venues. The default would be an array.
engine::JsonData PointToJson(const engine::Vector3& point) {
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

/// Returns the seats as JSON, in the format of the files of venues.
std::string stSeats::toJson() const {
    engine::JsonData json = engine::ToJson(*this);
    // Replace the points: ToJson() writes them as arrays, but the files have objects.
    for (size_t i = 0; i < seats.size(); ++i) {
        engine::JsonData& seat = json["seats"][i];
        seat["pos"] = PointToJson(seats[i].pos);
        seat["posEn"] = PointToJson(seats[i].posEn);
        seat["posEx"] = PointToJson(seats[i].posEx);
        seat["dirToCenter"] = PointToJson(seats[i].dirToCenter);
    }
    return json.Write();
}

std::string CountsLine(std::span<const int32_t> counts) {
    std::string line;
    for (const int32_t count : counts) line += engine::ToText(count) + "  ";
    return line + "\n";
}
