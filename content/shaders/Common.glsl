// What every shader may know: the camera, the light, and the vertex that it is given.

struct Lamp {
    vec4 place;      // metres, and 1 / (range * range)
    vec4 colour;     // and the cosine at which a spot ends, times `direction`'s length
    vec4 direction;  // of a spot, the longer the harder its edge; 0 for other lamps. w: 1 / the brightest of `colour`
};

layout(std140) uniform CameraBlock {
    mat4 viewProjection;
    mat4 view;
    mat4 projection;
    mat4 inverseViewProjection;
    vec4 sunAxes[3];         // of the shadow texture: to its right, up, and the way that light takes
    vec4 shadowScales[2];    // from metres to the shadow texture, for what is near and for all; w: metres in a texel
    vec4 shadowPlaces[2];    // the world's origin there
    vec4 cameraPosition;     // w: 1 while the picture is upside down, as for cube faces
    vec4 range;              // near, far, 1 / near, 1 / far
    vec4 targetSize;         // pixels, and 1 / pixels
    vec4 time;               // seconds, sine, cosine, seconds since the last frame
    vec4 sunDirection;       // towards the sun; w: strength of the shadow
    vec4 sunColour;          // w: distance up to which there are shadows
    vec4 zenithColour;       // w: brightness of the picture
    vec4 horizonColour;      // w: how strongly the sky lights
    vec4 groundColour;       // w: cloudiness
    vec4 glowColour;
    vec4 cloudColour;        // w: number of lamps
    Lamp lamps[16];
};

vec3 ToLight(vec3 colour) { return colour * (colour * (colour * 0.305306 + 0.682171) + 0.012523); }
// To within a step of eight bits. Drivers that draw on the processor take much longer for a power.
vec3 ToScreen(vec3 light) {
    vec3 root = sqrt(max(light, 0.0));
    return max(root * (root * (root * 0.26636 - 0.62303) + 1.3964) - 0.03653, 0.0);
}

#ifdef VERTEX
layout(location = 0) in vec3 vertexPosition;
layout(location = 1) in vec3 vertexNormal;
layout(location = 2) in vec4 vertexTangent;
layout(location = 3) in vec4 vertexColour;
layout(location = 4) in vec2 vertexUv;
layout(location = 5) in vec2 vertexUv1;
layout(location = 8) in vec4 instanceX;
layout(location = 9) in vec4 instanceY;
layout(location = 10) in vec4 instanceZ;
layout(location = 11) in uvec2 instanceLamps;
layout(location = 12) in vec4 instanceValues;

// Bones come with the renderer, from a texture with all frames of a figure's animations, or in an array.
#if defined(SKINNED) || defined(BONE_TEXTURE) || defined(BONE_ARRAY)
#define BONES 1
layout(location = 6) in uvec4 vertexBones;
layout(location = 7) in vec4 vertexWeights;
#endif
#ifdef SKINNED
layout(std140) uniform BonesBlock { vec4 bones[960]; };
mat3x4 BoneRows(uint bone) {
    int first = int(bone) * 3;
    return mat3x4(bones[first], bones[first + 1], bones[first + 2]);
}
#elif defined(BONE_TEXTURE)
uniform sampler2D _boneTexture;
uniform float _boneTextureBlockWidth, _boneTextureSize;
uniform vec4 _Animations[16];
uniform int _FrameIdx;
int ShownFrame() {
    if (_FrameIdx >= 0) return _FrameIdx;
    if (_AniIdx < 0.0) return frameIndex;
    vec4 clip = _Animations[int(_AniIdx + 0.5)];
    float played = max(time.x - _StartTime, 0.0) / max(clip.w, 0.01);
    played = clip.z == 0.0 ? fract(played) : clip.z == 1.0 && played >= 1.0 ? 0.0 : min(played, 0.9999);
    return int(clip.x + played * (clip.y - clip.x));
}
mat3x4 BoneRows(uint bone) {
    int texel = (ShownFrame() * int(_boneTextureBlockWidth) + int(bone)) * 3, width = int(_boneTextureSize);
    // Drivers that draw on the processor divide whole numbers one by one, and fractions many at a time. Those may end
    // up a line beside the right one.
    int line = int(float(texel) / _boneTextureSize), column = texel - line * width;
    int beside = column < 0 ? -1 : column < width ? 0 : 1;
    ivec2 at = ivec2(column - beside * width, line + beside);
    ivec2 second = at.x + 1 < width ? at + ivec2(1, 0) : ivec2(0, at.y + 1);
    ivec2 third = second.x + 1 < width ? second + ivec2(1, 0) : ivec2(0, second.y + 1);
    return mat3x4(texelFetch(_boneTexture, at, 0), texelFetch(_boneTexture, second, 0),
                  texelFetch(_boneTexture, third, 0));
}
#elif defined(BONE_ARRAY)
uniform mat4 _Materices[64];
mat3x4 BoneRows(uint bone) { return mat3x4(transpose(_Materices[min(bone, 63u)])); }
#endif

// The rows of the matrix that brings this vertex into the world. For a shader that needs them more than once.
mat3x4 WorldRows() {
    mat3x4 object = mat3x4(instanceX, instanceY, instanceZ);
#ifdef BONES
    mat3x4 moved = mat3x4(0.0);
    // A loop, since drivers that draw on the processor work through both sides of an if. Most vertices have one bone.
    vec4 weights = vertexWeights;
    int used = weights.w > 0.0 ? 4 : weights.z > 0.0 ? 3 : weights.y > 0.0 ? 2 : 1;
    for (int i = 0; i < used; ++i) moved += BoneRows(vertexBones[i]) * weights[i];
#ifdef SKINNED
    object = moved;
#else
    // These bones stand in the figure's own space.
    for (int row = 0; row < 3; ++row) {
        vec4 own = object[row];
        object[row] = moved * own.xyz + vec4(0.0, 0.0, 0.0, own.w);
    }
#endif
#endif
    return object;
}

vec3 WorldPosition(mat3x4 rows) { return vec4(vertexPosition, 1.0) * rows; }
vec3 WorldPosition() { return WorldPosition(WorldRows()); }

// Exact for stretched and mirrored objects too. Not of length 1.
vec3 WorldNormal(mat3x4 rows) {
    vec3 x = rows[0].xyz, y = rows[1].xyz, z = rows[2].xyz;
    vec3 a = cross(y, z), b = cross(z, x), c = cross(x, y);
    vec3 normal = vertexNormal * mat3(a, b, c);
    return dot(x, a) < 0.0 ? -normal : normal;
}

vec3 WorldTangent(mat3x4 rows) { return vec4(vertexTangent.xyz, 0.0) * rows; }
#endif
