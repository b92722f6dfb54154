// The same for the scriptable pipeline.
@include Standard.shader
@shader Ostrel/MatCapUrp
