@shader ColourShift
// Rotates the hues of a texture by `colorshift`, where 1 is a full circle, and adds `sshift` to its
// saturation.
@value colorshift float 0
@value sshift float 0

@pass CSMain
@compute
layout(local_size_x = 1) in;
layout(rgba8, binding = 0) uniform writeonly highp image2D Dst;
uniform sampler2D Src;
uniform float colorshift, sshift;
uniform int width, height;
void main() {
    ivec2 place = ivec2(gl_GlobalInvocationID.xy);
    if (place.x >= width || place.y >= height) return;
    vec4 colour = texelFetch(Src, place, 0);
    float most = max(colour.r, max(colour.g, colour.b)), least = min(colour.r, min(colour.g, colour.b));
    float range = most - least, hue = 0.0;
    if (range > 0.0) {
        hue = most == colour.r   ? (colour.g - colour.b) / range
              : most == colour.g ? (colour.b - colour.r) / range + 2.0
                                 : (colour.r - colour.g) / range + 4.0;
    }
    // Grey pixels have no hue, so they stay grey.
    float strength = range > 0.0 ? clamp(range / most + sshift, 0.0, 1.0) : 0.0;
    vec3 pure = clamp(abs(fract(hue / 6.0 + colorshift + vec3(0.0, 2.0, 1.0) / 3.0) * 6.0 - 3.0) - 1.0, 0.0, 1.0);
    imageStore(Dst, place, vec4(most * mix(vec3(1.0), pure, strength), colour.a));
}
