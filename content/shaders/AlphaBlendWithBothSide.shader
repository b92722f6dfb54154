// For objects that fade in or out as a whole. _AlphaScale is their opacity.
@include Transparent.glsl
@shader CustomShader/AlphaBlendWithBothSide
@state cull=off write=on source=5 destination=10
