// Code for all shaders: data of the camera and the lights, conversion of colours, and, for vertex shaders,
// the vertex attributes and their transformation to world space.

// A spot or a point light. For point lights, direction.xyz is 0 and colour.w is -1.
struct Lamp {
    vec4 place;      // xyz: position; w: 1 / (range * range)
    vec4 colour;     // rgb: linear colour; w: cosine of half the spot's angle, times length of direction.xyz
    vec4 direction;  // xyz: where a spot points, longer for a harder edge; w: 1 / maximum of colour.rgb
};

layout(std140) uniform CameraBlock {
    mat4 viewProjection;
    mat4 view;
    mat4 projection;
    mat4 inverseViewProjection;
    vec4 sunAxes[3];         // in world space: right and up in the shadow map, and along the sun's rays
    vec4 shadowScales[2];    // for each part of the shadow map: coordinates per metre; w: metres per texel
    vec4 shadowPlaces[2];    // for each part of the shadow map: coordinates of the world's origin
    vec4 cameraPosition;     // w: 1 if the frame is drawn upside down, as for cube textures; otherwise 0
    vec4 range;              // distances of the near and the far plane, then 1 / near and 1 / far
    vec4 targetSize;         // width and height in pixels, then 1 / width and 1 / height
    vec4 time;               // time in seconds, its sine, its cosine, seconds since the last frame
    vec4 sunDirection;       // towards the sun; w: strength of the shadows, from 0 to 1
    vec4 sunColour;          // w: distance in metres at which shadows end
    vec4 zenithColour;       // w: exposure, the brightness of the whole frame
    vec4 horizonColour;      // w: strength of the light from the sky
    vec4 groundColour;       // w: cloudiness, from 0 to 1
    vec4 glowColour;
    vec4 cloudColour;        // w: number of lamps
    Lamp lamps[16];
};

// Converts an sRGB colour to linear light. This is an approximation.
vec3 ToLight(vec3 colour) { return colour * (colour * (colour * 0.305306 + 0.682171) + 0.012523); }
// Converts linear light to sRGB. This is an approximation, because software renderers take long for pow().
// It's off by less than 1/255, or up to 3/255 if the colour is almost black.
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

// Meshes with bones. BoneRows() reads a bone's matrix from the renderer's buffer (SKINNED), from a texture
// with all frames of all animations (BONE_TEXTURE), or from an array (BONE_ARRAY).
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
    // Divide floats instead of integers: software renderers divide many floats at once, but integers one by
    // one. Rounding may give the previous or the next line of texels, which `beside` corrects.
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

// Returns the upper three rows of this vertex's world matrix. A shader that needs more than the position
// should call this once, and pass the rows to the functions below.
mat3x4 WorldRows() {
    mat3x4 object = mat3x4(instanceX, instanceY, instanceZ);
#ifdef BONES
    mat3x4 moved = mat3x4(0.0);
    // Loop only over the bones in use, since most vertices have just one. Separate `if`s wouldn't help,
    // because software renderers execute both branches.
    vec4 weights = vertexWeights;
    int used = weights.w > 0.0 ? 4 : weights.z > 0.0 ? 3 : weights.y > 0.0 ? 2 : 1;
    for (int i = 0; i < used; ++i) moved += BoneRows(vertexBones[i]) * weights[i];
#ifdef SKINNED
    object = moved;
#else
    // These bone matrices are relative to the object, so combine them with the object's own matrix.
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

// Returns the normal in world space. It's correct for unevenly scaled and for mirrored objects, too, but not
// normalised.
vec3 WorldNormal(mat3x4 rows) {
    vec3 x = rows[0].xyz, y = rows[1].xyz, z = rows[2].xyz;
    vec3 a = cross(y, z), b = cross(z, x), c = cross(x, y);
    vec3 normal = vertexNormal * mat3(a, b, c);
    return dot(x, a) < 0.0 ? -normal : normal;
}

vec3 WorldTangent(mat3x4 rows) { return vec4(vertexTangent.xyz, 0.0) * rows; }
#endif
