@shader Ostrel/Transparent
@include Transparent.glsl

// This pass is for materials that use this shader although they are opaque.
@include SurfacePass.glsl
