#pragma once

/// Makes the components of venues known to scene data: audiences, and what stands around them.
void RegisterVenueTypes();
