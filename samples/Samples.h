#pragma once

/// Registers the components of the sample scenes "Gallery", "Windows", "Screens", "Effects" and "Tools".
void RegisterSamples();
