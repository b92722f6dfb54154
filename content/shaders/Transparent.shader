@shader Ostrel/Transparent
@include Transparent.glsl

// For those that cover what is behind them all the same.
@include SurfacePass.glsl
