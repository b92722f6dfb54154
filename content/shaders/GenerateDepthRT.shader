@shader GenerateDepthRT
// How far away the solid things in a camera's picture are, at a smaller size: each texel takes the farthest of all
// pixels that it covers.
@value _precentW float 1
@value _precentH float 1

@pass Farthest
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
@include Common.glsl
uniform sampler2D _CameraDepthTexture;
uniform float _precentW, _precentH;  // this size by the picture's
out vec4 result;
void main() {
    vec2 pixels = 1.0 / vec2(_precentW, _precentH);
    ivec2 last = textureSize(_CameraDepthTexture, 0) - 1;
    ivec2 from = min(ivec2(floor(gl_FragCoord.xy - 0.5) * pixels), last);
    ivec2 to = min(ivec2(ceil((floor(gl_FragCoord.xy) + 1.0) * pixels)), last);
    float farthest = 0.0;
    for (int y = from.y; y <= to.y; ++y) {
        for (int x = from.x; x <= to.x; ++x)
            farthest = max(farthest, texelFetch(_CameraDepthTexture, ivec2(x, y), 0).r);
    }
    // Small enough for half a float.
    result = vec4(min(1.0 / mix(range.z, range.w, farthest), 65000.0));
}
