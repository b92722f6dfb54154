// What is in the camera's way gets this one, and fades.
@include Transparent.shader
@shader Ostrel/TransparentUrp
