// The shader for people in the standard render pipeline.
@include Standard.shader
@shader Ostrel/MatCapStandard
