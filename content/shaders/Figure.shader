@shader Figure
// For people: skin, hair and cloth in one mesh. Each vertex says with its first coordinate which of the materials it
// has; the renderer brings their colours, and how rough and soft they are.
//
// Vertex colours multiply the colour as light; their alpha is how open the place is to the sky.
@queue 2000
@tag RenderType Opaque
@value _Dyes vector 1 1 1 1
@value _Surfaces vector 0.8 0 0 0
@include Common.glsl
@include Light.glsl

@pass Forward
@state cull=2
@vertex
const int Most = 16;
uniform vec4 _Dyes[Most];
uniform vec4 _Surfaces[Most];
out vec3 position;
out vec3 normal;
out vec4 tint;
out vec2 surface;
flat out uvec2 reaching;
void main() {
    int material = clamp(int(vertexUv.x + 0.5), 0, Most - 1);
    mat3x4 rows = WorldRows();
    position = WorldPosition(rows);
    normal = WorldNormal(rows);
    tint = vec4(ToLight(_Dyes[material].rgb) * vertexColour.rgb, vertexColour.a);
    surface = _Surfaces[material].xy;
    reaching = instanceLamps.xy;
    gl_Position = viewProjection * vec4(position, 1.0);
}
@fragment
in vec3 position;
in vec3 normal;
in vec4 tint;
in vec2 surface;
flat in uvec2 reaching;
out vec4 result;
void main() {
    Surface s;
    s.position = position;
    s.normal = normalize(normal);
    s.view = normalize(cameraPosition.xyz - position);
    s.colour = tint.rgb;
    s.roughness = clamp(surface.x, 0.05, 1.0);
    s.metallic = 0.0;
    s.occlusion = tint.a;
    s.soft = surface.y;
    s.glow = vec3(0.0);
    result = vec4(Expose(Shine(s, reaching)), 1.0);
}

@pass Shadow
@state cull=2
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
void main() {}
