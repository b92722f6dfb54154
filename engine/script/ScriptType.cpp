#include "engine/script/ScriptType.h"

#include "engine/base/Errors.h"
#include "engine/base/Text.h"

namespace engine {

bool ScriptType::CallStatic(std::string_view operation, std::initializer_list<int> arguments) const {
    for (const StaticOperation& candidate : m_staticOperations) {
        if (candidate.name != operation) continue;
        if (candidate.argumentCount != arguments.size()) {
            throw InvalidArgumentError(Format("{0}.{1} takes {2} arguments, not {3}", m_name, operation,
                                              candidate.argumentCount, arguments.size()));
        }
        candidate.call(arguments.begin());
        return true;
    }
    return false;
}

const ScriptType::Member* ScriptType::FindMember(std::string_view name) const {
    for (const Member& member : m_members) {
        if (member.name == name) return &member;
    }
    return nullptr;
}

ScriptType& ScriptType::Annotate(std::any annotation) {
    m_annotations.Add(std::move(annotation));
    return *this;
}

ScriptType& ScriptType::Annotate(std::string_view member, std::any annotation) {
    // FindMember() returns a const member, but this object isn't const, so its members may be changed.
    auto* found = const_cast<Member*>(FindMember(member));
    if (!found) throw InvalidArgumentError(Format("{0} has no member {1} to annotate", m_name, member));
    found->annotations.Add(std::move(annotation));
    return *this;
}

JsonData ScriptType::Read(const void* instance, std::string_view member) const {
    const Member* found = FindMember(member);
    if (!found || !found->read) throw InvalidArgumentError(Format("{0}.{1} can't be read", m_name, member));
    return found->read(instance);
}

void ScriptType::Write(void* instance, std::string_view member, const JsonData& value) const {
    const Member* found = FindMember(member);
    if (!found || !found->write)
        throw InvalidArgumentError(Format("{0}.{1} can't be written", m_name, member));
    found->write(instance, value);
}

/// Calls the member function `operation` of the instance.
void ScriptType::Run(void* instance, std::string_view operation, const JsonData& argument) const {
    for (const Operation& candidate : m_operations) {
        if (candidate.name != operation) continue;
        candidate.call(instance, argument);
        return;
    }
    throw InvalidArgumentError(Format("{0} has no operation {1}", m_name, operation));
}

}  // namespace engine
