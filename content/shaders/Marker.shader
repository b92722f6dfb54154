@shader Ostrel/Marker
// For marks that headset users see, such as teleport targets. They are transparent, visible from both sides,
// and ignore the light.
@queue 2950
@tag RenderType Transparent
@value _Color colour 1 1 1 1
@value _TintColor colour 1 1 1 1
@include Common.glsl

@pass Forward
@state cull=off write=off test=4 source=5 destination=10
@vertex
out vec4 tint;
void main() {
    tint = vertexColour;
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
}
@fragment
uniform vec4 _Color;
uniform vec4 _TintColor;
in vec4 tint;
out vec4 result;
void main() { result = _Color * _TintColor * tint; }
