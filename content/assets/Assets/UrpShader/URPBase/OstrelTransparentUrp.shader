// What is in the camera's way gets this one, and fades. One sees through a single layer of it, or a tree would show all
// its leaves at once, and hair its locks.
@include Transparent.glsl
@shader Ostrel/TransparentUrp
@state write=on source=5 destination=10

@pass Depth
@state cull=_Cull source=0 destination=1
@vertex
invariant gl_Position;
@include Surface.glsl
void main() { PlaceSurface(); }
@fragment
out vec4 result;
void main() { result = vec4(0.0); }
