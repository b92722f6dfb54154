@shader Smooth
// Copies a texture to the target with anti-aliasing, for devices on which multisampling is too slow.
//
// Without this, a slanted edge looks like a staircase. The shader mixes each pixel beside the edge with the
// pixel on the other side. The ratio depends on the distances from the pixel to both ends of its step of the
// staircase.
@value _MainTex texture black main
// - _SCALED: texture and target have different sizes
// - _JOIN: draws _FrontTex, which must have premultiplied alpha, over the result. Writes the pixels in the
//   layout of windows: the top row first, and blue before red.
@value _FrontTex texture black
@keywords _JOIN _SCALED

@pass Smooth
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex;
#ifdef _JOIN
uniform sampler2D _FrontTex;
#endif
in vec2 uv;
out vec4 result;
#ifdef _JOIN
#define PLACE vec2(uv.x, 1.0 - uv.y)
#else
#define PLACE uv
#endif

const int Farthest = 12;  // how far to follow an edge, in pixels

float Brightness(vec4 colour) { return dot(colour.rgb, vec3(0.3, 0.6, 0.1)); }
float Brightness(ivec2 pixel) { return Brightness(texelFetch(_MainTex, pixel, 0)); }

void main() {
    ivec2 size = textureSize(_MainTex, 0), last = size - 1, at = min(ivec2(PLACE * vec2(size)), last);
    vec4 own = texelFetch(_MainTex, at, 0);
    vec4 above = texelFetch(_MainTex, ivec2(at.x, min(at.y + 1, last.y)), 0);
    vec4 below = texelFetch(_MainTex, ivec2(at.x, max(at.y - 1, 0)), 0);
    vec4 onRight = texelFetch(_MainTex, ivec2(min(at.x + 1, last.x), at.y), 0);
    vec4 onLeft = texelFetch(_MainTex, ivec2(max(at.x - 1, 0), at.y), 0);
    float here = Brightness(own), up = Brightness(above), down = Brightness(below);
    float right = Brightness(onRight), left = Brightness(onLeft);
    float most = max(here, max(max(up, down), max(left, right)));
    float least = min(here, min(min(up, down), min(left, right)));

    // Find the edge. It's horizontal (`level`) if the brightness changes more vertically than horizontally.
    // It lies between this pixel and the neighbour that differs more from it.
    bool level = abs(up + down - 2.0 * here) >= abs(left + right - 2.0 * here);
    ivec2 along = level ? ivec2(1, 0) : ivec2(0, 1), across = level ? ivec2(0, 1) : ivec2(1, 0);
    float before = level ? down : left, behind = level ? up : right;
    bool turned = abs(before - here) > abs(behind - here);
    if (turned) across = -across;
    float mean = 0.5 * (here + (turned ? before : behind)), change = abs(here - mean);

    // Follow the edge in both directions, to the ends of this step. Up to there, the mean brightness of the
    // two rows beside the edge stays about the same.
    vec2 way = vec2(0.0), end = vec2(0.0);
    ivec2 other = clamp(at + across, ivec2(0), last);
    int steps = most - least > max(0.06, 0.15 * most) ? Farthest : 0;
    for (int i = 1; i <= steps; ++i) {
        bvec2 on = lessThan(abs(end), vec2(0.5 * change));
        if (!any(on)) break;
        way += vec2(on);
        ivec2 far = i * along;
        if (on.x) end.x = 0.5 * (Brightness(max(at - far, 0)) + Brightness(max(other - far, 0))) - mean;
        if (on.y) end.y = 0.5 * (Brightness(min(at + far, last)) + Brightness(min(other + far, last))) - mean;
    }
    // Beyond the nearer end, both rows have the brightness of one side of the edge. If that's this pixel's
    // side, leave this pixel as it is: the pixels on the other side are the ones to mix.
    float nearer = way.x < way.y ? end.x : end.y;
    float cover = nearer * (here - mean) < 0.0 ? 0.5 - min(way.x, way.y) / (way.x + way.y) : 0.0;
#ifdef _SCALED
    result = texture(_MainTex, uv + cover * vec2(across) / vec2(size));
#else
    vec4 beside = level ? (turned ? below : above) : (turned ? onLeft : onRight);
    result = mix(own, beside, cover);
#endif
    // Dark lines that are thinner than a pixel appear as dots and dashes, which flicker while the camera
    // moves. Make dots and the ends of dashes fainter, by mixing them with the pixels beside the line.
    float ends = level ? max(left, right) : max(up, down);
    float lone = clamp((min(min(before, behind), ends) - here) * 4.0, 0.0, 0.6);
    result = mix(result, level ? 0.5 * (above + below) : 0.5 * (onLeft + onRight), lone);
#ifdef _JOIN
    vec4 front = texelFetch(_FrontTex, ivec2(PLACE * vec2(textureSize(_FrontTex, 0))), 0);
    result = vec4(result.bgr * (1.0 - front.a) + front.bgr, 1.0);
#endif
}
