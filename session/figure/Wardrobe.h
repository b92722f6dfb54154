#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "client/config/avatar/ModelInfo.h"
#include "client/framework/Singleton.h"
#include "engine/assets/Catalog.h"
#include "session/figure/Piece.h"

namespace Hotfix {

/// What figures are made of: two bodies, and all that can be worn. Each model is read once and kept.
class Wardrobe : public Telvo::VR::SingletonDontDestroy<Wardrobe> {
    using ModelInfo = Telvo::Zuzi::QEL::Config::Define::Avatar::ModelInfoSave;
    using Pieces = std::vector<Piece>;

public:
    /// A mesh for one draw call; dyes and bones are known by name.
    struct Sheet {
        explicit Sheet(Sewn sewn)
            : mesh(std::move(sewn.mesh)),
              bones(std::move(sewn.bones)),
              materials(std::move(sewn.materials)) {}
        engine::Asset<engine::Mesh> mesh;
        std::vector<std::string> bones, materials;
    };
    struct Body {
        /// Bones, clips and anchors, with an empty renderer for each sheet.
        engine::Asset<engine::Template> model;
        int32_t staticId;
        std::shared_ptr<const Pieces> skin;
        std::shared_ptr<const Sheet> face;

        bool IsWoman() const;
    };
    /// What somebody wears, with the skin that shows.
    struct Suit {
        Sheet head, body;
    };
    /// How a material looks.
    struct Dye {
        engine::Colour colour = engine::Colour::White();
        float roughness = 0.8f, soft = 0;
    };

    /// Until people can be dressed, which may take a while: nobody appears without clothes. A silent server
    /// holds up nobody: without its list of items there are only the first clothes.
    engine::Task<> WaitForTables();
    static bool KnowsItems();
    /// None when its model can't be had.
    engine::Task<std::shared_ptr<const Body>> FetchBody(bool woman);
    /// From an outfit text. What is damaged, unknown or can't be loaded gives way to the body's first
    /// clothes. Needs the tables.
    engine::Task<std::shared_ptr<const Suit>> FetchSuit(std::string equipment, bool woman);
    const Dye& DyeOf(const std::string& material) { return m_dyes[material]; }
    /// All that a model is made of, by the model's id.
    engine::Task<std::set<std::string>> FetchMaterials(std::string id);

    /// A crowd that comes at once is made and dressed a few at a time.
    engine::Task<> Turn();

    BOOST_DESCRIBE_CLASS(Wardrobe, (Telvo::VR::SingletonDontDestroy<Wardrobe>), (), (), ())

private:
    /// By the part on which they are worn; where the first can't be had, the next ones serve.
    using Choices = std::map<int32_t, std::vector<std::shared_ptr<const ModelInfo>>>;
    struct Worn {
        std::shared_ptr<const ModelInfo> info;
        std::shared_ptr<const Pieces> pieces;
    };

    static Choices Choose(const std::string& equipment, bool woman);
    engine::Task<std::shared_ptr<const Pieces>> FetchPieces(std::string key);
    std::shared_ptr<const Pieces> Read(const engine::SceneObject& model);
    static Sewn SewSheet(const std::vector<Worn>& worn, const Pieces& skin, bool head);

    std::map<std::string, std::shared_ptr<const Pieces>> m_pieces;
    std::shared_ptr<const Body> m_bodies[2];
    std::map<std::string, std::weak_ptr<const Suit>> m_suits;
    /// Those that are being made, for as long as somebody is at it.
    std::map<std::string, std::weak_ptr<char>> m_sewing;
    std::map<std::string, Dye> m_dyes;
    uint64_t m_frame = 0;
    int m_turns = 0;
    bool m_toldOfDelay = false;
};

}  // namespace Hotfix
