#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// The light of the evening over the lake, counted when things are made and kept in their colours.
///
/// The client then draws them as bright as that left them, which costs next to nothing: a full house needs
/// the processor for its people.
class Evening {
public:
    void Add(const LampLight& lamp) { m_lamps.push_back(lamp); }

    /// The same thing with all that was lit by the scene's lights in the material "Light", or "Lit" and the
    /// name of a material that has a picture.
    Prop Shine(const Prop& prop) const;
    /// How a place looks. The colour's alpha says how much of the sky it sees.
    Colour At(Vector3 place, Vector3 normal, Colour colour) const;

private:
    std::vector<LampLight> m_lamps;
};

}  // namespace content
