#pragma once

#include <boost/describe/enum.hpp>
#include <string>
#include <vector>

#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::Notice {

BOOST_DEFINE_ENUM_CLASS(NoticeDetailItemType, FirstTitle, SecondTitle, Line, Content, Image)

/// One thing of an announcement, from top to bottom.
struct NoticeDatailDataItem {
    NoticeDetailItemType type{};
    /// Markup, or a picture's address; empty for a rule.
    std::string detail;
    /// Begins an entry of a list.
    bool haveLi = false;

    bool operator==(const NoticeDatailDataItem&) const = default;
};

/// An announcement's content: the tree of an HTML fragment, as a list of what to show.
///
///     {"child":[{"tag":"h1","child":[{"node":"text","text":"Notice"}]},{"tag":"img","attr":{"src":"..."}}]}
///
/// Whatever can't be read is logged and left out.
class NoticeDetailData {
public:
    /// Throws a JsonError for a text that isn't JSON.
    explicit NoticeDetailData(const std::string& json);

    std::vector<NoticeDatailDataItem> datas;

private:
    using JsonData = engine::JsonData;

    void CheckChild(const JsonData& node);
    void Parse(const JsonData& node);
    void ParseTag(const std::string& tag, const JsonData& node);
    void AddText(const std::string& text, bool isNew);
    void AddImage(const JsonData& node);
    void AddTitle(NoticeDetailItemType type, const std::string& text);

    /// Pictures in it are listed before the text that they stand in.
    std::string ParseRichText(const JsonData* value);
    std::string ParseInline(const JsonData& node);
    std::string ParseSpan(const JsonData& node, const std::string& text);

    /// "li" or "hr" while such an element's children are read.
    std::string curParseTag;
    /// Texts so far in an entry of a list; -1 outside of one.
    int leafTextCnt = -1;
};

}  // namespace Telvo::Zuzi::QEL::Notice
