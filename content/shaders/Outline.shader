@shader Ostrel/Outline
// Draws an outline around objects. The pass "Things" has to run first: it draws the objects' shapes, with
// alpha 1 where they're visible, and 0 elsewhere.
@value _MainTex texture black main
@value _OutlineWidth float 0.1
@value _OutlineColor colour 0 0 0 1
@value _DepthOffset float 1
@include Common.glsl

uniform float _OutlineWidth;  // 1 is a thirtieth of the frame's height
uniform vec4 _OutlineColor;
uniform float _DepthOffset;  // objects count as visible if they're at most this many metres behind others

@pass Edge
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex;
in vec2 uv;
out vec4 result;
void main() {
    vec2 size = vec2(textureSize(_MainTex, 0)), radius = _OutlineWidth * size.y / 30.0 / size;
    float around = 0.0;
    for (int i = 0; i < 16; ++i) {
        float angle = float(i) * 0.3927;
        vec2 way = vec2(cos(angle), sin(angle)) * radius;
        around = max(around, max(texture(_MainTex, uv + way).a, texture(_MainTex, uv + way * 0.5).a));
    }
    result = vec4(_OutlineColor.rgb, _OutlineColor.a * around * (1.0 - texture(_MainTex, uv).a));
}

@pass Mix
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex, _SourceTex;
in vec2 uv;
out vec4 result;
void main() {
    vec4 line = texture(_MainTex, uv), picture = texture(_SourceTex, uv);
    result = vec4(mix(picture.rgb, line.rgb, line.a), picture.a);
}

@pass Things
@state cull=off write=on test=4
@vertex
out vec3 screen;
void main() {
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
    screen = gl_Position.xyw;
    // The objects are already in the depth buffer. Draw them slightly nearer, so that they pass the depth
    // test again.
    gl_Position.z -= 0.00001 * gl_Position.w;
}
@fragment
@include SceneDepth.glsl
in vec3 screen;
out vec4 result;
void main() {
    bool seen = screen.z <= SceneDistance(screen.xy / screen.z * 0.5 + 0.5) + _DepthOffset;
    result = vec4(seen ? 1.0 : 0.0);
}
