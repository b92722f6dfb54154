@shader Ostrel/GlowMask
// What of a thing its glow leaves free.
@value _ZTest float 8
@include Common.glsl

@pass Shape
@state cull=off write=off test=8
@include GlowShape.glsl
