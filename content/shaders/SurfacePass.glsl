// The pass for deferred shading. Writes each pixel's surface to the G-buffer, from which LitPicture.shader
// calculates the light later. So the light is calculated only once for each pixel, even if many small
// triangles cover it.
//
// Values that are the same for the whole object are read in the vertex stage and passed on. LitPicture.shader
// explains why.
@pass Surface
@state cull=_Cull
@vertex
@include Surface.glsl
@include GBuffer.glsl
flat out uvec4 told;  // x: the last number of the G-buffer; yzw: _Color
void main() {
    PlaceSurface();
    uint last = (reaching.x & 0xffffu) | (reaching.y != 0u ? 0x10000u : 0u);
#if !defined(_DYED) && !defined(_SURFACE)
    last |= PackKind(clamp(_Roughness, 0.05, 1.0), _Metallic, _Soft);
#endif
    told = uvec4(last, floatBitsToUint(_Color.rgb));
}
@fragment
#define TOLD 1
@include Surface.glsl
@include GBuffer.glsl
out highp uvec4 result;
void main() {
    float opacity;
    Surface s = ReadSurface(opacity);
    uint last = told.x;
#if defined(_DYED) || defined(_SURFACE)
    last |= PackKind(s.roughness, s.metallic, s.soft);
#endif
    result = PackSurface(s, 1.0 / gl_FragCoord.w, last);
}
