// The pass that keeps what a solid thing is made of, for LitPicture.shader. Where many small triangles meet, each pixel
// is worked on several times: this way the light is worked out only once.
@pass Surface
@state cull=_Cull
@vertex
@include Surface.glsl
void main() { PlaceSurface(); }
@fragment
@include Surface.glsl
@include SurfaceNumbers.glsl
out highp uvec4 result;
void main() {
    float opacity;
    result = PackSurface(ReadSurface(opacity), 1.0 / gl_FragCoord.w, reaching);
}
