@shader Ostrel/Laser
// Draws a laser beam, which starts bright at the user's hand and fades towards its end.
@queue 3100
@tag RenderType Transparent
@value _Color colour 1 1 1 1
@include Common.glsl

@pass Forward
@state cull=2 write=0 source=5 destination=10
@vertex
out float along;
void main() {
    along = vertexUv.x;
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
}
@fragment
uniform vec4 _Color;
in float along;
out vec4 result;
void main() { result = vec4(_Color.rgb, _Color.a * mix(1.0, 0.15, clamp(along, 0.0, 1.0))); }
