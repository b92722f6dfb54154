// Common code of shaders for objects with lighting. Call PlaceSurface() in the vertex stage, and
// ReadSurface() or LitSurface() in the fragment stage.
//
// The keyword _DYED is for people, whose mesh combines several materials, such as skin, hair and cloth. The
// first texture coordinate of a vertex is the index of its material. The renderer's property block has the
// materials' colours (_Dyes), and their roughness and softness (_Surfaces).

uniform vec4 _Color;
uniform vec4 _MainTex_ST;
uniform sampler2D _MainTex;
uniform float _Cutoff, _Roughness, _Metallic, _Soft;

#ifdef VERTEX
out vec3 position;
out vec3 normal;
out vec4 tint;
out vec2 uv;
flat out uvec2 reaching;
#ifdef _NORMAL
out vec4 tangent;
#endif
#ifdef _DYED
const int MostDyes = 16;
uniform vec4 _Dyes[MostDyes], _Surfaces[MostDyes];
out vec2 roughAndSoft;
#endif

void PlaceSurface() {
    mat3x4 rows = WorldRows();
    position = WorldPosition(rows);
    normal = WorldNormal(rows);
#ifdef _NORMAL
    tangent = vec4(WorldTangent(rows), vertexTangent.w);
#endif
    tint = vertexColour;
#ifdef _DYED
    int material = clamp(int(vertexUv.x + 0.5), 0, MostDyes - 1);
    tint.rgb *= ToLight(_Dyes[material].rgb);
    roughAndSoft = _Surfaces[material].xy;
#endif
    uv = vertexUv * _MainTex_ST.xy + _MainTex_ST.zw;
    reaching = instanceLamps;
    gl_Position = viewProjection * vec4(position, 1.0);
}
#endif

#ifdef FRAGMENT
uniform float _NormalScale;
uniform vec4 _Emission;
#ifdef _NORMAL
uniform sampler2D _NormalTex;
in vec4 tangent;
#endif
#ifdef _SURFACE
uniform sampler2D _SurfaceTex;
#endif
#ifdef _GLOW
uniform sampler2D _EmissionTex;
#endif
#ifdef _DYED
in vec2 roughAndSoft;
#endif

#ifdef TOLD  // defined by SurfacePass.glsl
flat in uvec4 told;
#define _Color vec4(uintBitsToFloat(told.yzw), _Color.a)
#endif
in vec3 position;
in vec3 normal;
in vec4 tint;
in vec2 uv;
flat in uvec2 reaching;

// Returns the surface at this pixel, and its opacity from 0 to 1. The normal isn't always normalised.
Surface ReadSurface(out float opacity) {
#ifdef _DYED
    vec4 picture = _Color;
    float rough = roughAndSoft.x, soft = roughAndSoft.y;
#else
    vec4 picture = texture(_MainTex, uv) * _Color;
    float rough = _Roughness, soft = _Soft;
#endif
    opacity = picture.a;
#ifdef _CUTOFF
    if (opacity < _Cutoff) discard;
#endif
    Surface s;
    s.position = position;
    s.normal = gl_FrontFacing ? normal : -normal;
    s.view = normalize(cameraPosition.xyz - position);
    s.colour = ToLight(picture.rgb) * tint.rgb;
    s.roughness = clamp(rough, 0.05, 1.0);
    s.metallic = _Metallic;
    s.occlusion = tint.a;
    s.soft = soft;
    s.glow = ToLight(_Emission.rgb) * _Emission.a;
#ifdef _NORMAL
    s.normal = normalize(s.normal);
    vec3 bump = texture(_NormalTex, uv).xyz * 2.0 - 1.0;
    vec3 along = normalize(tangent.xyz - s.normal * dot(tangent.xyz, s.normal));
    vec3 across = cross(s.normal, along) * tangent.w;
    s.normal = along * bump.x * _NormalScale + across * bump.y * _NormalScale + s.normal * bump.z;
#endif
#ifdef _SURFACE
    vec3 parts = texture(_SurfaceTex, uv).rgb;
    s.occlusion *= parts.r;
    s.roughness = clamp(s.roughness * parts.g, 0.05, 1.0);
    s.metallic *= parts.b;
#endif
#ifdef _GLOW
    s.glow *= ToLight(texture(_EmissionTex, uv).rgb);
#endif
    return s;
}

// Returns the pixel's colour on the screen, with lighting, and its opacity.
vec3 LitSurface(out float opacity) {
    Surface s = ReadSurface(opacity);
    s.normal = normalize(s.normal);
    return Expose(Shine(s, reaching));
}
#endif
