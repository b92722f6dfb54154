@shader Ostrel/GlowMask
// What of a thing its glow leaves free.
@value _ZTest float 8
@include Common.glsl

@pass Shape
@include GlowShape.glsl
