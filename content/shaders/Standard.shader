@shader Standard
// For most opaque objects: stone, wood, metal, leaves, cloth and skin.
//
// The colour is multiplied by the vertex colour, which is linear. The vertex colour's alpha is the share of
// the sky that is visible from the vertex, from 0 to 1. Generators of models use it to make corners darker.
@queue 2000
@tag RenderType Opaque
@value _Color colour 1 1 1 1
@value _MainTex texture white main
@value _MainTex_ST vector 1 1 0 0
@value _Roughness float 0.8
@value _Metallic float 0
@value _Soft float 0
@value _Emission colour 0 0 0 1
@value _Cutoff float 0.5
@value _Cull integer 2
@value _NormalTex texture normal
@value _NormalScale float 1
@value _SurfaceTex texture white
@value _EmissionTex texture white
// - _CUTOFF: leaves out pixels whose alpha is below _Cutoff
// - _NORMAL: uses _NormalTex
// - _SURFACE: uses _SurfaceTex, which has occlusion, roughness and metallic in red, green and blue
// - _GLOW: uses _EmissionTex
// - _DYED: for people, see Surface.glsl
// - _SHADOWLESS: set by the engine if the sun casts no shadows
@keywords _CUTOFF _NORMAL _SURFACE _GLOW _DYED _SHADOWLESS
@include Common.glsl
@include Light.glsl

@pass Forward
@state cull=_Cull
@vertex
@include Surface.glsl
void main() { PlaceSurface(); }
@fragment
@include Surface.glsl
out vec4 result;
void main() {
    float opacity;
    result = vec4(LitSurface(opacity), 1.0);
}

@include SurfacePass.glsl
@include Shadow.glsl
