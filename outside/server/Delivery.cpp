#include "outside/server/Delivery.h"

#include "outside/server/Clock.h"
#include "outside/server/Text.h"

#include <boost/beast/http/status.hpp>

#include <algorithm>
#include <charconv>
#include <optional>

namespace outside {

namespace {

struct Range {
    uint64_t from;
    uint64_t end;
};

std::optional<uint64_t> ReadNumber(const std::string& text) {
    uint64_t number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (text.empty() || error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
}

/// Parses a Range header. Returns std::nullopt if it doesn't ask for a single range of bytes. A range beyond
/// the end of the body is empty.
std::optional<Range> ReadRange(const std::string& text, uint64_t size) {
    if (!text.starts_with("bytes=")) return std::nullopt;
    std::vector<std::string> ends = Split(text.substr(6), '-');
    if (ends.size() != 2) return std::nullopt;
    std::optional<uint64_t> first = ReadNumber(ends[0]);
    std::optional<uint64_t> last = ReadNumber(ends[1]);
    if (ends[0].empty() && last) return Range{size - std::min(*last, size), size};
    if (!first || (!last && !ends[1].empty()) || (last && *last < *first)) return std::nullopt;
    return Range{std::min(*first, size), last && *last < size ? *last + 1 : size};
}

std::string Head(int status, const Headers& headers) {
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
    uint64_t size = answer.wholeBody->size;
    Range part{0, size};
    std::optional<Range> range = status == 200 ? ReadRange(rangeText, size) : std::nullopt;
    if (range && !fault.ignoreRange) {
        if (range->from >= range->end) {
            status = 416;
            part = {0, 0};
            headers.emplace_back("Content-Range", "bytes */" + std::to_string(size));
        } else {
            status = 206;
            part = *range;
            int64_t from = int64_t(part.from) + fault.shiftRange;
            part.from = uint64_t(std::clamp<int64_t>(from, 0, int64_t(part.end) - 1));
            headers.emplace_back("Content-Range", "bytes " + std::to_string(part.from) + "-" +
                                                      std::to_string(part.end - 1) + "/" +
                                                      std::to_string(size));
        }
    }
    uint64_t count = part.end - part.from;
    if (status == 204 || status == 304) return {status, Head(status, headers), 0, 0};
    if (status == 200) headers.emplace_back("Accept-Ranges", "bytes");
    int64_t told = std::max<int64_t>(0, int64_t(count) + fault.lengthError);
    headers.emplace_back("Content-Length", std::to_string(told));
    return {status, Head(status, headers), part.from, count};
}

std::string StreamHead(const Answer& answer) {
    auto headers = answer.headers;
    if (FindHeader(answer.headers, "Content-Length").empty())
        headers.emplace_back("Transfer-Encoding", "chunked");
    return Head(answer.status, headers);
}

}  // namespace outside
