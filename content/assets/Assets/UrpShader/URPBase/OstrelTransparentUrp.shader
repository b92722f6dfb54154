// What is in the camera's way gets this one, and fades. It hides what is behind it in the same thing, or a tree would
// show all its leaves at once; its shadow stays.
@include Transparent.glsl
@shader Ostrel/TransparentUrp
@state write=on source=5 destination=10
@include Shadow.glsl
