// For people, until they bring one of their own.
@include Standard.shader
@shader Ostrel/MatCapStandard
