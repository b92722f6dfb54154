// A pass that draws where a thing is: where it is in sight (_ZTest 4), where others hide it (5), or all of it (8).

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
    if ((_ZTest == 4.0 && !seen) || (_ZTest == 5.0 && seen)) discard;
    result = vec4(1.0);
}
