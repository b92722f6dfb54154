// The pass that keeps what a solid thing is made of, for LitPicture.shader. Where many small triangles meet, each pixel
// is worked on several times: this way the light is worked out only once.
//
// What a material says of the whole thing is told from its corners, for the reason that LitPicture.shader gives.
@pass Surface
@state cull=_Cull
@vertex
@include Surface.glsl
@include SurfaceNumbers.glsl
flat out uvec4 told;  // the last number, and the colour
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
@include SurfaceNumbers.glsl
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
