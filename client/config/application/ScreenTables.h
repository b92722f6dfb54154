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
    /// Always 0, since ParseJson() doesn't read it yet.
    int32_t channelID = 0;

    void ParseJson(const std::string& jsonStr) override;
};

/// Ice-breaker questions, read from a JSON array of strings.
class QuestionBank final : public Protocol::ZData {
public:
    void ParseJson(const std::string& jsonStr) override;

    /// Returns an empty string if there are no questions.
    std::string GetRandomQuestion() const;

private:
    std::vector<std::string> _listQuestion;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define

namespace Telvo::Zuzi::QEL::Config::Define::PhotoFrame {

/// A style of photo frames, with scale and height for normal display and for the editor.
struct PhotoFrameStyle {
    int32_t id = 0, type = 0;
    /// Number of pictures that the frame holds.
    int32_t pic_num = 0;
    std::string name, model_path, ui_path;
    float scale_display = 1, pos_y_display = 0;
    float scale_editor = 1, pos_y_editor = 0;
};
BOOST_DESCRIBE_STRUCT(PhotoFrameStyle, (),
                      (id, type, pic_num, name, model_path, ui_path, scale_display, pos_y_display,
                       scale_editor, pos_y_editor))

/// The styles of photo frames.
class PhotoFrameConfig final : public Protocol::ZData {
public:
    using Style = std::shared_ptr<PhotoFrameStyle>;

    std::vector<Style> config;

    void ParseJson(const std::string& jsonStr) override;
    /// Returns `style`, followed by all other styles of the same type.
    std::vector<Style> GetTypeStyles(const Style& style) const;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::PhotoFrame

namespace Telvo::Zuzi::QEL::Config::Define::Loading {

/// Pictures and texts that the loading screen shows on the way to a space. They depend on the kind of space.
class CarouseImageData final : public Protocol::ZData {
public:
    /// Number of pictures for each kind of space. The key is the kind's name, such as "Theatre".
    std::map<std::string, int32_t> imgCountDic;
    /// Texts for each kind of space, one for each picture. The key is the kind's name, such as "Theatre".
    std::map<std::string, std::vector<std::string>> guideTextDic;
    /// The kind of each space, such as "Theatre", by space id. For a space that isn't listed, the loading
    /// screen shows the pictures of the kind "BigWorld".
    std::map<uint64_t, std::string> nameBySpace;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Loading
