#pragma once

#include <string>

#include "engine/base/JsonData.h"
#include "outside/looks/Composer.h"

namespace content {

/// A component for somebody in a scene or a template.
engine::JsonData FigureOf(const outside::looks::Person& person, const std::string& clip);

/// Pictures of those who live on the square, and the templates of their guide. The composer has to know the
/// models below `assets`.
///
/// The first eight stand in the atlas "HeadIcons". `portraits`, which the server has, gets a picture of each
/// who was drawn, "woman_7.png".
void WriteResidents(const std::string& assets, const std::string& portraits,
                    outside::looks::Composer& composer);

}  // namespace content
