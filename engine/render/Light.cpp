#include "engine/render/Light.h"

#include "engine/render/frame/DrawWorld.h"

namespace engine {

void Light::OnEnabled() { DrawWorld::Get().lights.push_back(this); }
void Light::OnDisabled() { std::erase(DrawWorld::Get().lights, this); }

void Sky::OnEnabled() { DrawWorld::Get().skies.push_back(this); }
void Sky::OnDisabled() { std::erase(DrawWorld::Get().skies, this); }

}  // namespace engine
