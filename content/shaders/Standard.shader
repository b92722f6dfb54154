@shader Standard
// For most solid things: stone, wood, metal, leaves, cloth and skin.
//
// Vertex colours multiply the colour as light; their alpha is how open the place is to the sky (1 open, 0 hidden),
// so that a generator can darken corners.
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
// _CUTOFF leaves out what is below _Cutoff; _NORMAL uses _NormalTex; _SURFACE uses _SurfaceTex with occlusion,
// roughness and metallic in red, green and blue; _GLOW uses _EmissionTex; _DYED is for people. The engine sets
// _SHADOWLESS where the sun throws no shadows.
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
