#pragma once

/// Registers this folder's components for audiences and venues, so that scenes and templates can name them.
/// Also registers the asset kind "animationset".
void RegisterVenueTypes();
