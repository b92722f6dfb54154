#pragma once

#include <string>

#include "engine/base/JsonData.h"
#include "outside/looks/LookGenerator.h"

namespace content {

/// Returns the component that shows a person in a scene or a template. `clip`: the animation that the person
/// plays at first.
engine::JsonData FigureComponent(const outside::looks::Person& person, const std::string& clip);

/// Writes portraits of the residents (characters that the server controls), and the templates of the two
/// guides, who help visitors on the town square. `assets` must be one of the folders from which `generator`
/// reads.
///
/// Each portrait is a file in the folder `portraits`, such as "woman_7.png", for the server. The first eight
/// portraits are also in the atlas "HeadIcons", for the client.
void WriteResidents(const std::string& assets, const std::string& portraits,
                    outside::looks::LookGenerator& generator);

}  // namespace content
