#pragma once

#include <string>

namespace Telvo::Zuzi::QEL::Config::Protocol {

/// The base of every configuration table.
class ZData {
public:
    virtual ~ZData() = default;

    /// Takes the table's text. Throws for what it can't read; then the table holds what came before that.
    virtual void ParseJson(const std::string& /*jsonStr*/) {}
};

}  // namespace Telvo::Zuzi::QEL::Config::Protocol
