// For objects that fade because they're between the camera and the player. The pass "Depth" lets only the
// nearest layer of an object be visible. Otherwise, all leaves of a tree and all locks of hair would show
// through each other.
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
