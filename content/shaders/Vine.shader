@shader Ostrel/Vine
// A plant that grows along its first texture coordinate: what lies beyond Grow_ isn't there yet. Scale_ says how
// full its leaves are, from -3 (half as wide) to -2.5.
@tag RenderType Opaque
@value _Color colour 1 1 1 1
@value Grow_ float 0.97
@value Scale_ float -2.5
@include Common.glsl

@pass Forward
@state cull=0
@vertex
out vec4 tint;
out vec2 grown;
void main() {
    tint = vertexColour;
    grown = vertexUv;
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
}
@fragment
uniform vec4 _Color;
uniform float Grow_, Scale_;
in vec4 tint;
in vec2 grown;
out vec4 result;
void main() {
    float wide = clamp(Scale_ + 3.5, 0.5, 1.0);
    if (grown.x > Grow_ || abs(grown.y) > wide) discard;
    result = vec4(tint.rgb * _Color.rgb, 1.0);
}
