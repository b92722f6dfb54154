// What fades as a whole, until it is only as opaque as _AlphaScale says.
@include Transparent.glsl
@shader CustomShader/AlphaBlendWithBothSide
@state cull=off write=on source=5 destination=10
