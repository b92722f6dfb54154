// The shader for people in the scriptable render pipeline.
@include Standard.shader
@shader Ostrel/MatCapUrp
