@shader LitPicture
// Lights all that the pass Surface has left, where there is anything. Only for drivers that draw on the processor.
//
// There a number from a uniform block costs each pixel as much as twenty additions. What is the same everywhere is read
// at the picture's corners instead, and handed on: 32 vectors at most.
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
@include SurfaceNumbers.glsl
uniform highp usampler2D _MainTex;
in vec3 way;
out vec4 result;
void main() {
    uvec2 reaching;
    Surface s = UnpackSurface(texture(_MainTex, gl_FragCoord.xy * targetSize.zw), way, reaching);
    // A lamp that reaches a thing seldom reaches all of it. To ask takes less time than its light.
    uint near = 0u;
    for (int i = 0; i < 16; ++i) {
        vec3 apart = same.lampPlaces[i].xyz - s.position;
        if (dot(apart, apart) * same.lampPlaces[i].w < 1.0) near |= 1u << i;
    }
    reaching.x &= near;
    result = vec4(Expose(Shine(s, reaching)), 1.0);
}
