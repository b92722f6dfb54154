@shader GenerateDepthRT
// Draws the first level of the depth pyramid, which OcclusionCulling.shader uses. It has the distances of the
// opaque objects in a frame, at a smaller size: each texel gets the largest distance of all pixels that it
// covers.
@value _precentW float 1
@value _precentH float 1

@pass Farthest
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
@include Common.glsl
uniform sampler2D _CameraDepthTexture;
uniform float _precentW, _precentH;  // width and height of the target, divided by those of the frame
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
    // Limit the distance to what a 16-bit float can store.
    result = vec4(min(1.0 / mix(range.z, range.w, farthest), 65000.0));
}
