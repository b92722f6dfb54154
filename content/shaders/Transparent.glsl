// For transparent objects, including people. The alpha of the colour is the opacity. With _UNLIT, objects
// have their own colours, whatever the light.
@queue 3000
@tag RenderType Transparent
@value _Color colour 1 1 1 1
@value _MainTex texture white main
@value _MainTex_ST vector 1 1 0 0
@value _Roughness float 0.3
@value _Metallic float 0
@value _Soft float 0
@value _Emission colour 0 0 0 1
@value _AlphaScale float 1
@value _SrcBlend integer 5
@value _DstBlend integer 10
@value _ZWrite integer 0
@value _Cull integer 2
@value _NormalTex texture normal
@value _NormalScale float 1
@value _SurfaceTex texture white
@value _EmissionTex texture white
@keywords _NORMAL _SURFACE _GLOW _DYED _UNLIT
@include Common.glsl
@include Light.glsl

@pass Forward
@state cull=_Cull write=_ZWrite source=_SrcBlend destination=_DstBlend
@vertex
invariant gl_Position;
@include Surface.glsl
void main() { PlaceSurface(); }
@fragment
@include Surface.glsl
uniform float _AlphaScale;
out vec4 result;
void main() {
#ifdef _UNLIT
    result = texture(_MainTex, uv) * _Color * tint;
#else
    result.rgb = LitSurface(result.a);
#endif
    result.a *= _AlphaScale;
}
