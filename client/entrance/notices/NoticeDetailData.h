#pragma once

#include <boost/describe/enum.hpp>
#include <string>
#include <vector>

#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::Notice {

BOOST_DEFINE_ENUM_CLASS(NoticeDetailItemType, FirstTitle, SecondTitle, Line, Content, Image)

/// An element of an announcement, such as a title or a picture.
struct NoticeDatailDataItem {
    NoticeDetailItemType type{};
    /// The text with its markup, or the picture's address. Empty if the element is a separator line.
    std::string detail;
    /// Whether the element starts a list entry.
    bool haveLi = false;

    bool operator==(const NoticeDatailDataItem&) const = default;
};

/// The content of an announcement, as a list of elements from top to bottom. The source is HTML that has been
/// converted to a JSON tree:
///
///     {"child":[{"tag":"h1","child":[{"node":"text","text":"Notice"}]},{"tag":"img","attr":{"src":"..."}}]}
///
/// Elements that can't be read are logged and left out.
class NoticeDetailData {
public:
    /// Throws a JsonError if `json` isn't valid JSON.
    explicit NoticeDetailData(const std::string& json);

    std::vector<NoticeDatailDataItem> datas;

private:
    using JsonData = engine::JsonData;

    void CheckChild(const JsonData& node);
    void Parse(const JsonData& node);
    void ParseTag(const std::string& tag, const JsonData& node);
    void ParseListEntry(const JsonData& node);
    void ParseLine(const JsonData& node);
    void ParseLink(const JsonData& node);
    void AddText(const std::string& text, bool startsElement);
    void AddImage(const JsonData& node);
    void AddTitle(NoticeDetailItemType type, const std::string& text);

    std::string ParseRichText(const JsonData* value);
    std::string ParseInline(const JsonData& node);
    std::string ParseSpan(const JsonData& node, const std::string& text);

    /// Whether a list entry has begun, and neither a text without a tag nor a separator line has been read in
    /// it yet.
    bool m_isAtEntryStart = false;
};

}  // namespace Telvo::Zuzi::QEL::Notice
