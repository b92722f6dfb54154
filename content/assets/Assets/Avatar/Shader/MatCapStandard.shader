// What people are drawn with.
@include Standard.shader
@shader Ostrel/MatCapStandard
