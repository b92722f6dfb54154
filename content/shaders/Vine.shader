@shader Ostrel/Vine
// For growing plants. Parts whose first texture coordinate is greater than Grow_ are hidden. Scale_ is the
// width of the leaves, from -3 (half) to -2.5 (full).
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
