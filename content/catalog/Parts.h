#pragma once

#include <map>
#include <string>

#include "engine/base/JsonData.h"

/// Expands the parts of windows, such as buttons and cards. Scenes and templates only name a part, as in
/// {"part": "Button", "with": {"text": "确定"}}. The shipped files have the part's whole content instead.
/// content/README.md describes the format.
class Parts {
public:
    void Add(const std::string& name, const std::string& json);

    /// Returns a copy of `object` in which all parts are expanded. Throws a std::runtime_error if a part is
    /// unknown or contains itself.
    engine::JsonData Expand(const engine::JsonData& object) { return Expand(object, 0); }

private:
    engine::JsonData Expand(const engine::JsonData& object, int depth);
    engine::JsonData ExpandPart(const std::string& name, const engine::JsonData& use);

    std::map<std::string, engine::JsonData> m_parts;
    int m_uses = 0;
};
