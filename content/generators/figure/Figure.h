#pragma once

#include "content/generators/figure/Clips.h"
#include "content/generators/figure/Clothes.h"
#include "content/generators/figure/Head.h"
#include "content/generators/gltf/GltfFile.h"

namespace content {

/// Makes the models for figures of one gender: the body, and everything that it can wear. Each mesh lists
/// only the bones that move it.
class FigureMaker {
public:
    explicit FigureMaker(bool male);

    /// A function that returns the name of the real material for a placeholder, such as "Face", "Hair",
    /// "Iris" or "Top".
    using MaterialNames = std::function<std::string(const std::string& matter)>;
    /// Makes the model of a body: bones, clips, head and hands. The meshes of face and head are below the
    /// node "HeadObject".
    GltfFile MakeBody(const MaterialNames& materials) const;
    /// Makes the model of something to wear: a mesh for each slot (part of the figure) that it covers, and
    /// the bones that move the meshes, as a flat list without hierarchy.
    GltfFile MakeWearable(const std::vector<Piece>& pieces, const MaterialNames& materials) const;
    /// Returns the pieces of an item of clothing, or an empty list if there is no such item.
    std::vector<Piece> Clothes(const std::string& name) const;
    /// Returns the pieces of a hair style, or an empty list if this gender has no such style.
    std::vector<Piece> Hair(const std::string& style) const;
    /// Returns the head's meshes without hair and expressions, the face first. Their materials are
    /// placeholders, as described for MaterialNames.
    std::vector<MeshPart> BareHead() const;
    const Model& BodyModel() const { return m_model; }

private:
    void MakeHead();
    std::vector<int> AddBones(GltfFile& file, int body) const;
    void AddSkinnedMesh(GltfFile& file, Slot slot, std::vector<MeshPart> parts, int body, int parent,
                        const std::function<int(int)>& nodeOf) const;
    std::vector<MeshPart> FaceParts(int count) const;
    void AddAnchors(GltfFile& file) const;
    void AddClips(GltfFile& file, const std::vector<int>& bones) const;

    Model m_model;
    Head m_head;  // in the figure's space, with bone weights
    std::map<std::string, std::vector<Piece>> m_wardrobe;
    std::vector<Clip> m_clips;
};

}  // namespace content
