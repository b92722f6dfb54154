// A pass that draws where a thing is into red, and where it is in sight into green. A thing's own front may hide its
// back, so what others hide (_ZTest 5) is known only when all of it stands there. 4 leaves out what isn't in sight.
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
    // The thing itself stands among what the camera sees.
    bool seen = screen.z <= SceneDistance(screen.xy / screen.z * 0.5 + 0.5) * 1.01 + 0.02;
    if (_ZTest == 4.0 && !seen) discard;
    result = vec4(1.0, seen ? 1.0 : 0.0, 0.0, 0.0);
}
