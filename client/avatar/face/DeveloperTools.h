#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "client/config/avatar/FigureRecords.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/events/Handlers.h"

using NodeInfo = LOM::Ivra::NodeInfoData;

struct NodeInfoContainer {
    std::vector<NodeInfo> personList;
};
BOOST_DESCRIBE_STRUCT(NodeInfoContainer, (), (personList))

/// A developer tool that writes a draft of the node table, which NodeInfoDataManager reads. Add the component
/// to a face model: on start, it writes the paths of the bones that move the face to the shipped file
/// "Table/NodeInfo1.json". The real node table has the same rows, but in a plain array without `personList`.
class GetNodeInfoPath : public engine::Component {
public:
    void OnStarted() override;

    /// Sets the path of the output file, and creates the file if it's missing.
    void InitSavePathFile();
    void Saves();
    /// Returns the object at `path` below this one, or null.
    engine::Maybe<engine::SceneObject> FindObj(std::string_view path) const { return Owner().Find(path); }

    BOOST_DESCRIBE_CLASS(GetNodeInfoPath, (engine::Component), (), (), ())

private:
    std::string m_fileName;
};

/// A component that tints a widget while it is pressed, and makes it white afterwards.
class OnClickChangeColorComponent : public engine::Component,
                                    public engine::ui::DownHandler,
                                    public engine::ui::UpHandler {
public:
    engine::Colour clickColor{1, 1, 1, 0.8f};
    /// The widget to tint. If null, the first widget on or below this object is used.
    engine::Ref<engine::ui::Graphic> toChangeColorTarget;

    void OnPointerDown(engine::ui::PointerData& /*data*/) override { Tint(clickColor); }
    void OnPointerUp(engine::ui::PointerData& /*data*/) override { Tint(engine::Colour::White()); }

    BOOST_DESCRIBE_CLASS(OnClickChangeColorComponent, (engine::Component), (clickColor, toChangeColorTarget),
                         (), ())

private:
    void Tint(engine::Colour colour);
};

/// A component that refers to the sky object, so that other code can find it.
class SkyBoxController : public engine::Component {
public:
    engine::Ref<engine::SceneObject> skybox;

    BOOST_DESCRIBE_CLASS(SkyBoxController, (engine::Component), (skybox), (), ())
};
