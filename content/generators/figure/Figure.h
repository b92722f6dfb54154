#pragma once

#include "content/generators/figure/Clips.h"
#include "content/generators/figure/Clothes.h"
#include "content/generators/figure/Head.h"
#include "content/generators/gltf/GltfFile.h"

namespace content {

/// A person as others meet them. Hair and clothes are named as the wardrobe names them, colours as the
/// materials are: a top in "Teal" shows the material "ClothTeal".
struct Person {
    std::string name;
    bool male = false;
    std::string skin, hair, hairColour;
    std::string top, topColour;
    std::string bottom, bottomColour;
    std::string shoeColour;
    /// Sits all the time and makes no faces: a small file for the background.
    bool guest = false;
};

/// Makes people with one kind of body; they share what they are made of.
class FigureMaker {
public:
    explicit FigureMaker(bool male, std::vector<Wear> (*wardrobe)(const Model&) = Wardrobe);

    /// The bones with their clips, and a renderer for each slot. Face and head hang below "HeadObject", the
    /// hair below "HairObject".
    GltfFile Make(const Person& person) const;
    /// What a portrait shows of them, the face first.
    std::vector<MeshPart> Bust(const Person& person) const;

    // For figures that are put together later. Each mesh has only those bones that move it.

    /// Gives the material for a matter: "Face", "Skin", "Hair" and whatever else the pieces name.
    using Naming = std::function<std::string(const std::string& matter)>;
    /// The bones with their clips, head and hands. Needs a wardrobe with a "neckline".
    GltfFile MakeBody(const Naming& materials) const;
    /// Something to wear: a mesh for each slot, and the bones that they name side by side.
    GltfFile MakeWear(const std::vector<Piece>& pieces, const Naming& materials) const;
    /// None when the wardrobe doesn't have them.
    std::vector<Piece> Clothes(const std::string& name) const;
    /// None when this body has no such style.
    std::vector<Piece> Hair(const std::string& style) const;
    const Model& Standard() const { return m_model; }

private:
    void MakeHead();
    std::vector<int> AddBones(GltfFile& file, int body) const;
    void AddFitted(GltfFile& file, Slot slot, std::vector<MeshPart> parts, int body, int parent,
                   const std::function<int(int)>& nodeOf) const;
    std::vector<MeshPart> PartsOf(const Person& person, Slot slot) const;
    std::vector<MeshPart> FaceParts(const Person& person) const;
    void AddAnchors(GltfFile& file) const;
    void AddClips(const Person& person, GltfFile& file, const std::vector<int>& bones) const;

    Model m_model;
    Head m_head;  // in the figure's space, with bones
    std::map<std::string, std::vector<Piece>> m_wardrobe;
    std::vector<Clip> m_clips;
};

}  // namespace content
