#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"

// Small tables that each serve one screen.

namespace Telvo::Zuzi::QEL::Config::Define {

class MainConfig final : public Protocol::ZData {
public:
    int32_t endPoint = 0;
    /// Nobody sends it yet.
    int32_t channelID = 0;

    void ParseJson(const std::string& jsonStr) override;
};

/// Questions to break the ice. A list of texts.
class QuestionBank final : public Protocol::ZData {
public:
    void ParseJson(const std::string& jsonStr) override;

    /// The empty text when there are none.
    std::string GetRandomQuestion() const;

private:
    std::vector<std::string> _listQuestion;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define

namespace Telvo::Zuzi::QEL::Config::Define::PhotoFrame {

/// How a photo frame looks, on its own and in the editor.
struct PhotoFrameStyle {
    int32_t id = 0, type = 0;
    /// How many pictures it holds.
    int32_t pic_num = 0;
    std::string name, model_path, ui_path;
    float scale_display = 1, pos_y_display = 0;
    float scale_editor = 1, pos_y_editor = 0;
};
BOOST_DESCRIBE_STRUCT(PhotoFrameStyle, (),
                      (id, type, pic_num, name, model_path, ui_path, scale_display, pos_y_display,
                       scale_editor, pos_y_editor))

class PhotoFrameConfig final : public Protocol::ZData {
public:
    using Style = std::shared_ptr<PhotoFrameStyle>;

    std::vector<Style> config;

    void ParseJson(const std::string& jsonStr) override;
    /// This one first, then the others of its type.
    std::vector<Style> GetTypeStyles(const Style& style) const;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::PhotoFrame

namespace Telvo::Zuzi::QEL::Config::Define::Loading {

/// What the loading screen shows on the way to a kind of space, by the kind's name.
class CarouseImageData final : public Protocol::ZData {
public:
    /// Of pictures.
    std::map<std::string, int32_t> imgCountDic;
    /// One for each picture.
    std::map<std::string, std::vector<std::string>> guideTextDic;
    /// For the way to those of the server's spaces that have pictures of their own.
    std::map<uint64_t, std::string> nameBySpace;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Loading
