@shader GenerateMipmap
// Calculates the next smaller level of the depth pyramid, which has half the size. Each texel gets the
// largest of four distances. DepthTextureMipmapCalculator.shader does the same without a compute shader.
@value _DepthRTSize vector 1 1 0 0

@pass GenMip
@compute
layout(local_size_x = 8, local_size_y = 8) in;
layout(rgba32f, binding = 0) uniform writeonly highp image2D _DestTex;
uniform sampler2D _SourceTex;
uniform vec4 _DepthRTSize;
float At(ivec2 place) { return texelFetch(_SourceTex, min(place, textureSize(_SourceTex, 0) - 1), 0).r; }
void main() {
    ivec2 place = ivec2(gl_GlobalInvocationID.xy), from = place * 2;
    if (any(greaterThanEqual(place, ivec2(_DepthRTSize.xy)))) return;
    imageStore(_DestTex, place,
               vec4(max(max(At(from), At(from + ivec2(1, 0))), max(At(from + ivec2(0, 1)), At(from + ivec2(1, 1))))));
}
