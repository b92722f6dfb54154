#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "client/config/avatar/ModelInfo.h"
#include "client/framework/Singleton.h"
#include "engine/assets/Catalog.h"
#include "session/figure/FigurePiece.h"

namespace Hotfix {

/// Loads everything that figures are made of: the two bodies, and all clothes and accessories. Each model is
/// read once and then kept.
class Wardrobe : public Telvo::VR::SingletonDontDestroy<Wardrobe> {
    using ModelInfo = Telvo::Zuzi::QEL::Config::Define::Avatar::ModelInfoSave;
    using Pieces = std::vector<FigurePiece>;

public:
    /// A mesh for a single draw call, with the names of its bones and its original materials.
    struct FigureMesh {
        explicit FigureMesh(JoinedMesh joined)
            : mesh(std::move(joined.mesh)),
              bones(std::move(joined.bones)),
              materials(std::move(joined.materials)) {}
        engine::Asset<engine::Mesh> mesh;
        std::vector<std::string> bones, materials;
    };
    struct Body {
        /// Template with the bones, animations and anchors. It has a renderer for each of a figure's meshes,
        /// but not the meshes themselves.
        engine::Asset<engine::Template> model;
        int32_t staticId;
        std::shared_ptr<const Pieces> skin;
        std::shared_ptr<const FigureMesh> face;

        bool IsWoman() const;
    };
    /// The meshes of an outfit, including the skin that it leaves uncovered.
    struct OutfitMeshes {
        FigureMesh head, body;
    };
    /// The values with which a material is drawn. `softness`: how far light wraps around edges.
    struct MaterialValues {
        engine::Colour colour = engine::Colour::White();
        float roughness = 0.8f, softness = 0;
    };

    /// Waits until the tables for dressing figures have been loaded. Until then, figures are invisible. Waits
    /// only a few seconds for the server's list of items: without this list, figures wear the default
    /// clothes.
    engine::Task<> WaitForTables();
    static bool HasItemList();
    /// Returns the body of a woman or a man, or null if its model can't be loaded.
    engine::Task<std::shared_ptr<const Body>> FetchBody(bool woman);
    /// Returns the meshes for an outfit, which is a text like Look::equipment. Leaves out items that are
    /// invalid, unknown or can't be loaded. If hair, top, trousers or shoes are missing, uses default ones.
    /// Returns null if the body can't be loaded. Call WaitForTables() first.
    engine::Task<std::shared_ptr<const OutfitMeshes>> FetchOutfit(std::string equipment, bool woman);
    /// Returns the values that a material has in its model. Users can replace the colour.
    const MaterialValues& OriginalValuesOf(const std::string& material) { return m_originalValues[material]; }
    /// Returns the names of all materials of the model `id`. Empty if the model is unknown or can't be
    /// loaded.
    engine::Task<std::set<std::string>> FetchMaterials(std::string id);

    /// Waits until the caller may create or dress a figure. Allows only a few figures per frame, even if a
    /// crowd arrives at once.
    engine::Task<> WaitForTurn();

    BOOST_DESCRIBE_CLASS(Wardrobe, (Telvo::VR::SingletonDontDestroy<Wardrobe>), (), (), ())

private:
    /// The models to wear, by part of the body. If the first model for a part can't be loaded, the next one
    /// is used.
    using Choices = std::map<int32_t, std::vector<std::shared_ptr<const ModelInfo>>>;
    struct Worn {
        std::shared_ptr<const ModelInfo> info;
        std::shared_ptr<const Pieces> pieces;
    };

    static Choices ChooseModels(const std::string& equipment, bool woman);
    static void AddOutfit(const std::string& equipment, bool woman, Choices& choices);
    static void AddDefaultClothes(bool woman, Choices& choices);
    static void AddChoice(const std::shared_ptr<const ModelInfo>& model, Choices& choices);
    using Loads = std::vector<std::shared_ptr<engine::AssetLoad<engine::Template>>>;
    Loads StartLoading(const Choices& choices) const;
    void ForgetUnusedOutfits();
    engine::Task<std::shared_ptr<const Pieces>> FetchPieces(std::string key);
    std::shared_ptr<const Pieces> ReadPieces(const engine::SceneObject& model);
    static JoinedMesh JoinOutfit(const std::vector<Worn>& worn, const Pieces& skin, bool onHead);

    /// The meshes of all models that were loaded, by file.
    std::map<std::string, std::shared_ptr<const Pieces>> m_pieces;
    /// The bodies of a man and a woman.
    std::shared_ptr<const Body> m_bodies[2];
    std::map<std::string, std::weak_ptr<const OutfitMeshes>> m_outfits;
    /// Outfits whose meshes are being made, by name. An entry expires when the task that makes them ends.
    std::map<std::string, std::weak_ptr<char>> m_outfitsInWork;
    std::map<std::string, MaterialValues> m_originalValues;
    /// `m_turnsInFrame`: how many callers of WaitForTurn() had their turn in the frame `m_turnFrame`.
    uint64_t m_turnFrame = 0;
    int m_turnsInFrame = 0;
    /// Whether the user has been told that clothes arrive late.
    bool m_hasReportedDelay = false;
};

}  // namespace Hotfix
