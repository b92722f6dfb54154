#pragma once

/// The pages that show what the house is made of: scenes "Gallery", "Windows", "Screens", "Effects" and "Tools".
void RegisterSamples();
