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

/// Put on a face model, it writes where the face's points are below it to "Table/NodeInfo1.json" among the
/// shipped files. That is a draft of the node table, which is the list alone.
class GetNodeInfoPath : public engine::Component {
public:
    void OnStarted() override;

    /// Makes the file when it's missing.
    void InitSavePathFile();
    void Saves();
    /// At a path below this object.
    engine::Maybe<engine::SceneObject> FindObj(std::string_view path) const { return Owner().Find(path); }

    BOOST_DESCRIBE_CLASS(GetNodeInfoPath, (engine::Component), (), (), ())

private:
    std::string m_fileName;
};

/// Tints a widget while it is pressed; afterwards it is white.
class OnClickChangeColorComponent : public engine::Component,
                                    public engine::ui::DownHandler,
                                    public engine::ui::UpHandler {
public:
    engine::Colour clickColor{1, 1, 1, 0.8f};
    /// The first one below this object when it isn't set.
    engine::Ref<engine::ui::Graphic> toChangeColorTarget;

    void OnPointerDown(engine::ui::PointerData& /*data*/) override { Tint(clickColor); }
    void OnPointerUp(engine::ui::PointerData& /*data*/) override { Tint(engine::Colour::White()); }

    BOOST_DESCRIBE_CLASS(OnClickChangeColorComponent, (engine::Component), (clickColor, toChangeColorTarget),
                         (), ())

private:
    void Tint(engine::Colour colour);
};

/// Holds on to a sky for those who look for it.
class SkyBoxController : public engine::Component {
public:
    engine::Ref<engine::SceneObject> skybox;

    BOOST_DESCRIBE_CLASS(SkyBoxController, (engine::Component), (skybox), (), ())
};
