#include "outside/looks/Person.h"

#include <zlib.h>

#include <cmath>
#include <cstdio>
#include <nlohmann/json.hpp>
#include <stdexcept>

namespace outside::looks {

namespace {

using Json = nlohmann::ordered_json;

std::string ToBase64(const std::string& bytes) {
    constexpr char Digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string text;
    // Three bytes become four digits with 6 bits each.
    for (size_t i = 0; i < bytes.size(); i += 3) {
        uint32_t bits = 0;
        for (size_t j = 0; j < 3; ++j)
            bits = bits << 8 | (i + j < bytes.size() ? static_cast<unsigned char>(bytes[i + j]) : 0u);
        // Digits that contain no bit of `bytes` are replaced by "=".
        for (size_t j = 0; j < 4; ++j)
            text += i + j <= bytes.size() ? Digits[bits >> (18 - 6 * j) & 63] : '=';
    }
    return text;
}

/// Compresses a text with gzip and encodes the result as Base64.
std::string Compress(const std::string& text) {
    // For zlib, 16 more window bits mean the gzip format.
    constexpr int GZip = 16 + MAX_WBITS, DefaultMemoryLevel = 8;
    z_stream stream{};
    if (deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, GZip, DefaultMemoryLevel, Z_DEFAULT_STRATEGY) !=
        Z_OK)
        throw std::runtime_error("zlib can't start the compression");

    std::string packed(deflateBound(&stream, text.size()), '\0');
    // zlib doesn't change the input, though the pointer's type isn't const.
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = static_cast<uInt>(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());

    const int result = deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    if (result != Z_STREAM_END) throw std::runtime_error("zlib can't compress a text");
    return ToBase64(packed);
}

/// Writes a vector as "(x,y,z)", in ten-thousandths, as the client reads it. Returns an empty string if the
/// vector is equal to `usual`.
std::string VectorToText(const Vector& vector, const Vector& usual) {
    if (vector == usual) return "";
    std::string text;
    for (const double number : vector) {
        char digits[32];
        std::snprintf(digits, sizeof digits, "%s%.1f", text.empty() ? "(" : ",", number * 10000);
        text += digits;
    }
    return text + ")";
}

}  // namespace

std::string Person::Equipment() const {
    Json outfit = Json::object();
    // After the item's id follow the id of the person's own copy (0 for none), an item that is worn below
    // this one, and materials.
    for (const Item& item : items) outfit[std::to_string(item.part)] = std::to_string(item.id) + ",0,,";
    return "newstandard:" + Compress(outfit.dump());
}

std::string Person::Surface() const {
    // No position is equal to this one, so VectorToText() writes all of them.
    constexpr Vector NoUsualPosition{NAN, NAN, NAN};
    Json table = Json::object();
    for (const auto& [name, bone] : bones) {
        table[std::to_string(table.size())] = {{"controlname", name},
                                               {"position", VectorToText(bone.place, NoUsualPosition)},
                                               {"rotation", VectorToText(bone.turn, /*usual=*/{})},
                                               {"scale", VectorToText(bone.size, /*usual=*/{1, 1, 1})}};
    }
    char liftText[32];
    std::snprintf(liftText, sizeof liftText, "%.5f", lift);
    const std::string colourText = Compress(Json{{"colorDic", colours}}.dump());
    return table.dump() + "#" + liftText + "#" + colourText;
}

}  // namespace outside::looks
