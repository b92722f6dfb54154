@shader LitPicture
// Deferred shading: calculates the light for all pixels that the pass "Surface" has drawn (see
// SurfacePass.glsl). Only used with software renderers.
//
// For each pixel, reading a number from a uniform block takes these renderers as long as twenty additions. So
// the vertex stage reads the values that are the same for all pixels, and passes them on: at most 32 vectors.
@value _MainTex texture black main
@keywords _SHADOWLESS
@include Common.glsl
#ifdef VERTEX
out
#else
in
#endif
Same {
    flat vec4 sunAxes[3], shadowScales[2], shadowPlaces[2];
    flat vec4 cameraPosition, targetSize, sunDirection, sunColour;
    flat vec4 zenithColour, horizonColour, groundColour, glowColour;
    flat vec4 lampPlaces[16];
} same;
#ifdef FRAGMENT
#define sunAxes same.sunAxes
#define shadowScales same.shadowScales
#define shadowPlaces same.shadowPlaces
#define cameraPosition same.cameraPosition
#define targetSize same.targetSize
#define sunDirection same.sunDirection
#define sunColour same.sunColour
#define zenithColour same.zenithColour
#define horizonColour same.horizonColour
#define groundColour same.groundColour
#define glowColour same.glowColour
#endif
@include Light.glsl

@pass Light
@state cull=off write=off test=6
@vertex
out vec3 way;
void main() {
    vec2 edge = vec2(gl_VertexID == 1 ? 3.0 : -1.0, gl_VertexID == 2 ? 3.0 : -1.0);
    vec2 beside = (edge - vec2(projection[2][0], projection[2][1])) / vec2(projection[0][0], projection[1][1]);
    way = transpose(mat3(view)) * vec3(beside, 1.0);
    gl_Position = vec4(edge, 1.0, 1.0);
    same.sunAxes = sunAxes;
    same.shadowScales = shadowScales;
    same.shadowPlaces = shadowPlaces;
    same.cameraPosition = cameraPosition;
    same.targetSize = targetSize;
    same.sunDirection = sunDirection;
    same.sunColour = sunColour;
    same.zenithColour = zenithColour;
    same.horizonColour = horizonColour;
    same.groundColour = groundColour;
    same.glowColour = glowColour;
    for (int i = 0; i < 16; ++i) same.lampPlaces[i] = lamps[i].place;
}
@fragment
@include GBuffer.glsl
uniform highp usampler2D _MainTex;
in vec3 way;
out vec4 result;
void main() {
    uvec2 reaching;
    Surface s = UnpackSurface(texture(_MainTex, gl_FragCoord.xy * targetSize.zw), way, reaching);
    // `reaching` has the lamps that reach the object, but few of them reach all of its pixels. Testing the
    // distance takes less time than calculating the light.
    uint near = 0u;
    for (int i = 0; i < 16; ++i) {
        vec3 apart = same.lampPlaces[i].xyz - s.position;
        if (dot(apart, apart) * same.lampPlaces[i].w < 1.0) near |= 1u << i;
    }
    reaching.x &= near;
    result = vec4(Expose(Shine(s, reaching)), 1.0);
}
