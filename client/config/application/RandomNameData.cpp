#include "client/config/application/RandomNameData.h"

#include "client/config/Rows.h"

namespace Telvo::Zuzi::QEL::Config::Define {

void RandomNameData::ParseJson(const std::string& jsonStr) {
    prefix.clear();
    suffix.clear();
    symbol.clear();
    ForEachRow<RandomNameData>(engine::JsonData::Parse(jsonStr), [this](const engine::JsonData& row) {
        // Add empty texts, too: a name can lack its prefix or its suffix.
        prefix.push_back(row.GetValue("prefix", ""));
        suffix.push_back(row.GetValue("suffix", ""));
        const std::string newSymbol = row.GetValue("symbol", "");
        if (!newSymbol.empty()) symbol.push_back(newSymbol);
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define
