#include "client/config/application/ScreenTables.h"

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"
#include "engine/base/Random.h"

namespace Telvo::Zuzi::QEL::Config::Define {

using engine::JsonData;

void MainConfig::ParseJson(const std::string& jsonStr) {
    ReadField(JsonData::Parse(jsonStr), "endpointID", endPoint);
}

void QuestionBank::ParseJson(const std::string& jsonStr) {
    _listQuestion.clear();
    const JsonData questions = JsonData::Parse(jsonStr);
    for (const JsonData& question : ElementsOf(questions)) _listQuestion.push_back(question.ToString());
}

std::string QuestionBank::GetRandomQuestion() const {
    return _listQuestion.empty() ? "" : engine::Random::OneOf(_listQuestion);
}

void PhotoFrame::PhotoFrameConfig::ParseJson(const std::string& jsonStr) {
    config.clear();
    ForEachRow<PhotoFrameConfig>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        config.push_back(std::make_shared<PhotoFrameStyle>());
        ReadRow(json, *config.back());
    });
}

std::vector<PhotoFrame::PhotoFrameConfig::Style> PhotoFrame::PhotoFrameConfig::GetTypeStyles(
    const Style& style) const {
    std::vector<Style> styles{style};
    for (const Style& other : config) {
        if (other->type == style->type && other->id != style->id) styles.push_back(other);
    }
    return styles;
}

/// Reads which pictures and texts the loading screen shows for each kind of space.
void Loading::CarouseImageData::ParseJson(const std::string& jsonStr) {
    ForEachRow<CarouseImageData>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        // Such as "Theatre".
        const std::string spaceKind = json.GetValue("name", "");
        std::vector<std::string> texts;
        for (const JsonData& text : ListAt(json, "text")) texts.push_back(text.ToString());

        if (const JsonData* spaces = json.GetValue("spaces")) {
            for (const JsonData& space : spaces->Elements()) {
                const auto spaceId = engine::ParseInteger<uint64_t>(space.ToString());
                if (spaceId) nameBySpace[*spaceId] = spaceKind;
            }
        }

        imgCountDic[spaceKind] = json.GetValue("pic_num", 0);
        guideTextDic[spaceKind] = std::move(texts);
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define
