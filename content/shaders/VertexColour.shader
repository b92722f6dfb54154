@shader Custom/VertexColor
// Draws the points of a mesh as round spots, without lighting. Brighter points are larger.
@queue 2900
@tag RenderType Transparent
@value _Color colour 1 1 1 1
@include Common.glsl

@pass Forward
@state cull=off write=off test=4 source=5 destination=1
@vertex
uniform vec4 _Color;
out vec4 tint;
void main() {
    tint = vertexColour * _Color;
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
    // `smallest` and `growth` are in pixels, for a frame with a height of 1080 pixels.
    const float faintest = 0.5, smallest = 5.0, growth = 30.0;
    float bright = max(tint.r, max(tint.g, tint.b));
    gl_PointSize = (smallest + growth * pow(max(bright - faintest, 0.0), 1.5)) * targetSize.y / 1080.0;
}
@fragment
in vec4 tint;
out vec4 result;
void main() {
    float away = length(gl_PointCoord - 0.5) * 2.0;
    result = vec4(tint.rgb, tint.a * (1.0 - smoothstep(0.4, 1.0, away)));
}
