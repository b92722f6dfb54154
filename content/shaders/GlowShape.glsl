// Body of a pass that draws an object's shape: red is 1 where the object is, and green is 1 where it's
// visible.
//
// _ZTest 4 leaves out hidden parts. _ZTest 5 is for hidden parts only, but this pass draws everything then: a
// depth test would also find the object's back, which its own front hides. So the next pass subtracts green
// from red.
@state cull=off write=off test=8 source=1 destination=1

@vertex
out vec3 screen;
void main() {
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
    screen = gl_Position.xyw;
}
@fragment
@include SceneDepth.glsl
uniform float _ZTest;
in vec3 screen;
out vec4 result;
void main() {
    // The scene's depth includes this object itself, so allow for a small difference.
    bool seen = screen.z <= SceneDistance(screen.xy / screen.z * 0.5 + 0.5) * 1.01 + 0.02;
    if (_ZTest == 4.0 && !seen) discard;
    result = vec4(1.0, seen ? 1.0 : 0.0, 0.0, 0.0);
}
