@shader DepthTextureMipmapCalculator
// Draws the next smaller level of the depth pyramid, which has half the size. Each texel gets the largest of
// four distances.
@value _MainTex texture black main

@pass Half
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex;
out vec4 result;
float At(ivec2 place) { return texelFetch(_MainTex, min(place, textureSize(_MainTex, 0) - 1), 0).r; }
void main() {
    ivec2 place = ivec2(gl_FragCoord.xy) * 2;
    result = vec4(max(max(At(place), At(place + ivec2(1, 0))), max(At(place + ivec2(0, 1)), At(place + ivec2(1, 1)))));
}
