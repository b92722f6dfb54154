#pragma once

#include "content/generators/figure/Clips.h"
#include "content/generators/figure/Clothes.h"
#include "content/generators/figure/Head.h"
#include "content/generators/gltf/GltfFile.h"

namespace content {

/// Makes what figures with one kind of body are put together from. Each mesh has only those bones that move
/// it.
class FigureMaker {
public:
    explicit FigureMaker(bool male);

    /// Gives the material for a matter: "Face", "Skin", "Hair" and whatever else the pieces name.
    using Naming = std::function<std::string(const std::string& matter)>;
    /// The bones with their clips, head and hands. Face and head hang below "HeadObject".
    GltfFile MakeBody(const Naming& materials) const;
    /// Something to wear: a mesh for each slot, and the bones that they name side by side.
    GltfFile MakeWear(const std::vector<Piece>& pieces, const Naming& materials) const;
    /// None when the wardrobe doesn't have them.
    std::vector<Piece> Clothes(const std::string& name) const;
    /// None when this body has no such style.
    std::vector<Piece> Hair(const std::string& style) const;
    /// By matter, the face first; it makes no faces.
    std::vector<MeshPart> BareHead() const;
    const Model& Standard() const { return m_model; }

private:
    void MakeHead();
    std::vector<int> AddBones(GltfFile& file, int body) const;
    void AddFitted(GltfFile& file, Slot slot, std::vector<MeshPart> parts, int body, int parent,
                   const std::function<int(int)>& nodeOf) const;
    /// With so many expressions, by matter.
    std::vector<MeshPart> FaceParts(int count) const;
    void AddAnchors(GltfFile& file) const;
    void AddClips(GltfFile& file, const std::vector<int>& bones) const;

    Model m_model;
    Head m_head;  // in the figure's space, with bones
    std::map<std::string, std::vector<Piece>> m_wardrobe;
    std::vector<Clip> m_clips;
};

}  // namespace content
