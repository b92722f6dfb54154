#pragma once

#include "client/ui/keyboard/editing/Assembly.h"
#include "client/ui/keyboard/editing/DefaultCaret.h"
#include "client/ui/keyboard/editing/VrInputFieldCustom.h"
#include "content/catalog/Parts.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/ui/Clipboard.h"
#include "tests/engine/ui/UiStage.h"

namespace Telvo::VR::IME {

using namespace engine;
using namespace engine::ui;

/// Fixture with the shipped text fields on a canvas. Characters are 10 wide and 20 high. `singleLine` has
/// room for 9 of them, `multiLine` for 3 lines of 10. The lower left corners of their texts are at (30, 8)
/// and (30, 120).
class FieldStage : public UiStage {
protected:
    FieldStage() {
        RegisterEditingTypes();
        singleLine = Build("HeadsetField", "[160,40]", "[0,0,0]");
        multiLine = Build("HeadsetLongField", "[160,100]", "[0,100,0]");
        app->RunFrame();
    }

    VrInputField* Build(const std::string& part, const std::string& size, const std::string& position,
                        const std::string& with = "") {
        Parts parts;
        for (const char* name : {"HeadsetField", "HeadsetLongField", "Layer", "Text"})
            parts.Add(name, files::Read(SOURCE_FOLDER "/content/parts/" + std::string(name) + ".json"));
        const Template built(parts.Expand(JsonData::Parse(
                                 R"({"name":"Root","components":[{"type":"engine.RectangleTransform","fields":
                {"anchorMin":[0,0],"anchorMax":[1,1],"sizeDelta":[0,0]}}],"children":[{"part":")" +
                                 part + R"(","with":{"size":)" + size + with + R"(},"position":)" + position +
                                 R"(,"components":[{"type":"engine.RectangleTransform","fields":
                {"anchorMin":[0,0],"anchorMax":[0,0],"pivot":[0,0]}}]}]})")),
                             "test");
        VrInputField* field = Instantiate(built.Root(), canvas)->Child(0).GetComponent<VrInputField>();
        LabelOf(*field).SetFamily(&FontFamily::BoxGlyphs());
        LabelOf(*field).SetFontSize(20);
        return field;
    }
    static Label& LabelOf(const VrInputField& field) {
        return *field.Owner().Find("Area/Text")->GetComponent<Label>();
    }
    static std::string VisibleText(const VrInputField& field) { return LabelOf(field).Text(); }
    static DefaultCaret& CaretOf(const VrInputField& field) {
        return *field.Owner().GetComponentBelow<DefaultCaret>();
    }

    /// Returns the text with "|" at the caret, and "[" at the other end of the selection if there is one.
    static std::string TextWithCaret(const VrInputField& field) {
        std::u32string text = ToCodePoints(field.TextValue());
        const int caret = CaretOf(field).GetIndex(), anchor = CaretOf(field).GetSelectionIndex();
        text.insert(static_cast<size_t>(caret), U"|");
        if (anchor != caret) text.insert(static_cast<size_t>(anchor + (anchor > caret ? 1 : 0)), U"[");
        return ToUtf8(text);
    }
    /// Sets the text, and selects the part between "|" and "[" or, without "[", moves the caret to "|".
    static void SetTextWithCaret(VrInputField& field, const std::string& state) {
        const std::u32string marked = ToCodePoints(state);
        const auto caret = static_cast<int>(marked.find(U'|')), anchor = static_cast<int>(marked.find(U'['));
        field.SetTextValue(ReplaceAll(ReplaceAll(state, "|", ""), "[", ""));
        if (anchor >= 0) CaretOf(field).MoveTo(anchor - (anchor > caret ? 1 : 0), false);
        CaretOf(field).MoveTo(caret - (anchor >= 0 && anchor < caret ? 1 : 0), anchor >= 0);
        field.UpdateText();
    }

    static void Type(VrInputField& field, const std::string& text) {
        for (const char32_t c : ToCodePoints(text)) field.ProcessEvent({KeyCode::None, c});
    }
    static void Press(VrInputField& field, KeyCode key, uint32_t modifiers = NoModifier) {
        field.ProcessEvent({key, 0, modifiers});
    }

    /// Returns the rectangles that the caret or the selection covers, in the coordinates of the text's
    /// rectangle.
    static std::vector<Rectangle> CaretOrSelection(const VrInputField& field) {
        const auto& vertices = CaretOf(field).GetComponent<CanvasRenderer>()->Mesh().vertices;
        std::vector<Rectangle> covered;
        for (size_t i = 0; i + 3 < vertices.size(); i += 4) {
            const Vector3 low = vertices[i].position, high = vertices[i + 2].position;
            covered.push_back({low.x, low.y, high.x - low.x, high.y - low.y});
        }
        return covered;
    }

    VrInputField *singleLine = nullptr, *multiLine = nullptr;
};

}  // namespace Telvo::VR::IME
