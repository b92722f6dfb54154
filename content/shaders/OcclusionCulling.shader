@shader OcclusionCulling
// Finds the bounding boxes that a camera can see: those in its frustum that aren't hidden by the objects of
// the previous frame.

@pass Clear
@compute
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer _ResultBufferCounter { uint resultCount; };
void main() { resultCount = 0u; }

@pass Cull
@compute
layout(local_size_x = 64) in;

// Contains no vectors, because they'd be aligned to 16 bytes: a cluster would take 32 bytes instead of 28.
struct Cluster {
    float width, height, depth;  // half the size of the box
    float x, y, z;
    uint code;
};
layout(std430, binding = 0) readonly buffer _ClusterBuffer { Cluster clusters[]; };
layout(std430, binding = 1) readonly buffer _LoadedBuffer { uint loaded[]; };
layout(std430, binding = 2) writeonly buffer _ResultBuffer { uint results[]; };
layout(std430, binding = 3) buffer _ResultBufferCounter { uint resultCount; };

uniform sampler2D _HizDepthTex;
uniform vec4 _HizScreenRes;  // xy: size of the depth pyramid; w: its last level
uniform vec4 _Planes[6];     // planes of the frustum, with normals that point outwards
uniform vec4 _FrustumMinPoint, _FrustumMaxPoint;
uniform mat4 _LastVp;
uniform int _MaxCount;
// 0 if the camera has moved since the depth pyramid was drawn. The pyramid isn't used then.
uniform float _HizStill;

bool InView(vec3 centre, vec3 extents) {
    if (any(greaterThan(centre - extents, _FrustumMaxPoint.xyz)) ||
        any(lessThan(centre + extents, _FrustumMinPoint.xyz)))
        return false;
    for (int i = 0; i < 6; ++i) {
        if (dot(_Planes[i].xyz, centre) + _Planes[i].w > dot(abs(_Planes[i].xyz), extents)) return false;
    }
    return true;
}

bool Hidden(vec3 centre, vec3 extents) {
    vec2 low = vec2(1.0), high = vec2(-1.0);
    float nearest = 1e9;
    for (int i = 0; i < 8; ++i) {
        vec3 side = vec3(i & 1, i >> 1 & 1, i >> 2 & 1) * 2.0 - 1.0;
        vec4 corner = _LastVp * vec4(centre + extents * side, 1.0);
        if (corner.w < 0.05) return false;
        low = min(low, corner.xy / corner.w);
        high = max(high, corner.xy / corner.w);
        nearest = min(nearest, corner.w);
    }
    // Add a margin of one texel on all sides.
    vec2 size = _HizScreenRes.xy;
    ivec2 from = ivec2(clamp((low * 0.5 + 0.5) * size - 1.0, vec2(0.0), size - 1.0));
    ivec2 to = ivec2(clamp((high * 0.5 + 0.5) * size + 1.0, vec2(0.0), size - 1.0));
    // Find the level of the depth pyramid at which four texels cover the box.
    int level = 0;
    while (level < int(_HizScreenRes.w) && any(greaterThan((to >> level) - (from >> level), ivec2(1)))) ++level;
    from >>= level;
    to >>= level;
    float farthest = max(max(texelFetch(_HizDepthTex, from, level).r, texelFetch(_HizDepthTex, to, level).r),
                         max(texelFetch(_HizDepthTex, ivec2(from.x, to.y), level).r,
                             texelFetch(_HizDepthTex, ivec2(to.x, from.y), level).r));
    // The pyramid has 16-bit floats with only about three exact digits, hence the factor. Beyond 60 km
    // there's only sky, which hides nothing.
    return farthest < 60000.0 && nearest * 0.998 > farthest;
}

void main() {
    uint index = gl_GlobalInvocationID.x;
    if (int(index) >= _MaxCount || loaded[index] == 0u) return;
    Cluster cluster = clusters[index];
    vec3 centre = vec3(cluster.x, cluster.y, cluster.z), extents = vec3(cluster.width, cluster.height, cluster.depth);
    if (!InView(centre, extents) || (_HizStill > 0.0 && Hidden(centre, extents))) return;
    results[atomicAdd(resultCount, 1u)] = index;
}
