@shader Ostrel/GlowMask
// Draws the mask for Glow.shader: the part of an object that the glow doesn't cover.
@value _ZTest float 8
@include Common.glsl

@pass Shape
@include GlowShape.glsl
