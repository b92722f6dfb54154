#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// The theatre's evening light: from the sky over the lake, and from lamps. It is computed when the models
/// are made, and stored in their vertex colours.
///
/// This way, the client needs no lights to draw the models, which leaves more time for drawing the people in
/// a full theatre.
class BakedLight {
public:
    void Add(const LampLight& lamp) { m_lamps.push_back(lamp); }

    /// Returns a copy of the prop with this light in its vertex colours. The scene's lights mustn't change
    /// these colours again, so materials that react to light are replaced: by "Light" or, if they have a
    /// texture, by "Lit" and their own name, such as "LitPaving".
    Prop Bake(const Prop& prop) const;
    /// Returns the colour that a point on a surface has in this light. The alpha of `colour` says how much of
    /// the sky the point sees.
    Colour ColourAt(Vector3 position, Vector3 normal, Colour colour) const;

private:
    std::vector<LampLight> m_lamps;
};

}  // namespace content
