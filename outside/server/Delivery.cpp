#include "outside/server/Delivery.h"

#include "outside/server/Clock.h"
#include "outside/server/Text.h"

#include <boost/beast/http/status.hpp>

#include <algorithm>
#include <charconv>
#include <optional>

namespace outside {

namespace {

/// A part of the body: from the byte `from` to the one before `end`.
struct Range {
    uint64_t from;
    uint64_t end;
};

/// Returns std::nullopt if `text` isn't a number as a whole.
std::optional<uint64_t> ReadNumber(const std::string& text) {
    const char* textEnd = text.data() + text.size();
    uint64_t number = 0;
    const auto [numberEnd, error] = std::from_chars(text.data(), textEnd, number);
    const bool isNumber = !text.empty() && error == std::errc() && numberEnd == textEnd;
    if (!isNumber) return std::nullopt;
    return number;
}

/// Parses a Range header. Returns std::nullopt if it doesn't ask for a single range of bytes. A range beyond
/// the end of the body is empty.
std::optional<Range> ReadRange(const std::string& text, uint64_t size) {
    if (!text.starts_with("bytes=")) return std::nullopt;
    std::vector<std::string> ends = Split(text.substr(6), '-');
    if (ends.size() != 2) return std::nullopt;
    const std::optional<uint64_t> first = ReadNumber(ends[0]);
    const std::optional<uint64_t> last = ReadNumber(ends[1]);

    // "bytes=-5" asks for the last five bytes.
    const bool countsFromEnd = ends[0].empty() && last;
    if (countsFromEnd) return Range{size - std::min(*last, size), size};
    if (!first) return std::nullopt;

    // "bytes=5-" asks for everything from byte 5 on.
    const uint64_t from = std::min(*first, size);
    if (ends[1].empty()) return Range{from, size};

    // "bytes=5-7" asks for three bytes: `last` is included.
    if (!last || *last < *first) return std::nullopt;
    return Range{from, *last < size ? *last + 1 : size};
}

/// Returns the status line and the headers, up to the empty line before the body.
std::string Head(int status, const Headers& headers) {
    // Such as "Not Found".
    auto reason = boost::beast::http::obsolete_reason(boost::beast::http::status(status));
    std::string head = "HTTP/1.1 " + std::to_string(status) + " " + std::string(reason) + "\r\n" +
                       UtcText("Date: %a, %d %b %Y %H:%M:%S GMT\r\n");
    for (const auto& [name, value] : headers) head += name + ": " + value + "\r\n";
    return head + "\r\n";
}

}  // namespace

Delivery PlanDelivery(const Answer& answer, const std::string& rangeText, const Fault& fault) {
    int status = answer.status;
    auto headers = answer.headers;
    const uint64_t size = answer.wholeBody->size;
    Range bytesToSend{0, size};

    const std::optional<Range> range = status == 200 ? ReadRange(rangeText, size) : std::nullopt;
    const bool sendsRange = range && !fault.ignoreRange;
    if (sendsRange) {
        const bool isBeyondEnd = range->from >= range->end;
        if (isBeyondEnd) {
            status = 416;
            bytesToSend = {0, 0};
            headers.emplace_back("Content-Range", "bytes */" + std::to_string(size));
        } else {
            status = 206;
            bytesToSend = *range;
            const int64_t shiftedFrom = int64_t(range->from) + fault.shiftRange;
            bytesToSend.from = uint64_t(std::clamp<int64_t>(shiftedFrom, 0, int64_t(range->end) - 1));
            headers.emplace_back("Content-Range", "bytes " + std::to_string(bytesToSend.from) + "-" +
                                                      std::to_string(bytesToSend.end - 1) + "/" +
                                                      std::to_string(size));
        }
    }

    const bool hasNoBody = status == 204 || status == 304;
    if (hasNoBody) return {.status = status, .head = Head(status, headers), .from = 0, .count = 0};

    if (status == 200) headers.emplace_back("Accept-Ranges", "bytes");
    const uint64_t count = bytesToSend.end - bytesToSend.from;
    const int64_t statedLength = std::max<int64_t>(0, int64_t(count) + fault.lengthError);
    headers.emplace_back("Content-Length", std::to_string(statedLength));
    return {.status = status, .head = Head(status, headers), .from = bytesToSend.from, .count = count};
}

std::string StreamHead(const Answer& answer) {
    auto headers = answer.headers;
    const bool isLengthKnown = !FindHeader(answer.headers, "Content-Length").empty();
    if (!isLengthKnown) headers.emplace_back("Transfer-Encoding", "chunked");
    return Head(answer.status, headers);
}

}  // namespace outside
