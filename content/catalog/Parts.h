#pragma once

#include <map>
#include <string>

#include "engine/base/JsonData.h"

/// Puts the parts of windows, such as a button or a card, in place of their names: scenes and templates say
/// {"part": "Button", "with": {"text": "确定"}}, and the shipped files hold all that a button consists of.
/// content/README.md says how.
class Parts {
public:
    void Add(const std::string& name, const std::string& json);

    /// Throws for an unknown part, and for one that consists of itself.
    engine::JsonData Expand(const engine::JsonData& object) { return Expand(object, 0); }

private:
    engine::JsonData Expand(const engine::JsonData& object, int depth);
    engine::JsonData Make(const std::string& name, const engine::JsonData& use);

    std::map<std::string, engine::JsonData> m_parts;
    int m_uses = 0;
};
