#include "client/config/application/RandomNameData.h"

#include "client/config/Rows.h"

namespace Telvo::Zuzi::QEL::Config::Define {

void RandomNameData::ParseJson(const std::string& jsonStr) {
    prefix.clear();
    suffix.clear();
    symbol.clear();
    ForEachRow<RandomNameData>(engine::JsonData::Parse(jsonStr), [this](const engine::JsonData& row) {
        prefix.push_back(row.GetValue("prefix", ""));
        suffix.push_back(row.GetValue("suffix", ""));
        const std::string mark = row.GetValue("symbol", "");
        if (!mark.empty()) symbol.push_back(mark);
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define
