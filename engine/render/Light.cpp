#include "engine/render/Light.h"

#include "engine/render/frame/DrawWorld.h"

namespace engine {

void Light::OnJoin() { DrawWorld::Get().lights.push_back(this); }
void Light::OnLeave() { std::erase(DrawWorld::Get().lights, this); }

void Sky::OnJoin() { DrawWorld::Get().skies.push_back(this); }
void Sky::OnLeave() { std::erase(DrawWorld::Get().skies, this); }

}  // namespace engine
