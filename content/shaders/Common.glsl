// What every shader may know: the camera, the light, and the vertex that it is given.

struct Lamp {
    vec4 place;      // metres, and 1 / range
    vec4 colour;     // and the cosine at which a spot ends
    vec4 direction;  // and what makes its edge soft
};

layout(std140) uniform CameraBlock {
    mat4 viewProjection;
    mat4 view;
    mat4 projection;
    mat4 inverseViewProjection;
    mat4 shadowMatrices[2];  // from the world to the shadow texture: what is near, and all
    vec4 cameraPosition;     // w: 1 while the picture is upside down, as for cube faces
    vec4 range;              // near, far, 1 / near, 1 / far
    vec4 targetSize;         // pixels, and 1 / pixels
    vec4 time;               // seconds, sine, cosine, seconds since the last frame
    vec4 sunDirection;       // towards the sun; w: strength of the shadow
    vec4 sunColour;          // w: distance up to which there are shadows
    vec4 zenithColour;       // w: brightness of the picture
    vec4 horizonColour;      // w: how strongly the sky lights
    vec4 groundColour;       // w: cloudiness
    vec4 glowColour;         // w: one texel of the shadow texture
    vec4 cloudColour;        // w: number of lamps
    Lamp lamps[16];
};

vec3 ToLight(vec3 colour) { return colour * (colour * (colour * 0.305306 + 0.682171) + 0.012523); }
vec3 ToScreen(vec3 light) { return max(1.055 * pow(max(light, 0.0), vec3(0.416667)) - 0.055, 0.0); }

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
layout(location = 11) in uvec4 instanceLamps;
layout(location = 12) in vec4 instanceValues;

// Bones come with the renderer, from a texture with all frames of a figure's animations, or in an array.
#if defined(SKINNED) || defined(BONE_TEXTURE) || defined(BONE_ARRAY)
layout(location = 6) in uvec4 vertexBones;
layout(location = 7) in vec4 vertexWeights;
#endif
#ifdef SKINNED
layout(std140) uniform BonesBlock { vec4 bones[960]; };
vec4 BoneRow(uint bone, int row) { return bones[int(bone) * 3 + row]; }
#elif defined(BONE_TEXTURE)
uniform sampler2D _boneTexture;
uniform float _boneTextureBlockWidth, _boneTextureSize;
vec4 BoneRow(uint bone, int row) {
    int texel = (frameIndex * int(_boneTextureBlockWidth) + int(bone)) * 3 + row, width = int(_boneTextureSize);
    return texelFetch(_boneTexture, ivec2(texel % width, texel / width), 0);
}
#elif defined(BONE_ARRAY)
uniform mat4 _Materices[64];
vec4 BoneRow(uint bone, int row) {
    mat4 m = _Materices[min(bone, 63u)];
    return vec4(m[0][row], m[1][row], m[2][row], m[3][row]);
}
#endif

// The rows of the matrix that brings this vertex into the world.
void WorldRows(out vec4 x, out vec4 y, out vec4 z) {
    x = instanceX;
    y = instanceY;
    z = instanceZ;
#if defined(SKINNED) || defined(BONE_TEXTURE) || defined(BONE_ARRAY)
    vec4 a = vec4(0.0), b = vec4(0.0), c = vec4(0.0);
    for (int i = 0; i < 4; ++i) {
        float weight = vertexWeights[i];
        if (weight <= 0.0) continue;
        a += BoneRow(vertexBones[i], 0) * weight;
        b += BoneRow(vertexBones[i], 1) * weight;
        c += BoneRow(vertexBones[i], 2) * weight;
    }
#ifdef SKINNED
    x = a;
    y = b;
    z = c;
#else
    // These bones stand in the figure's own space.
    x = x.x * a + x.y * b + x.z * c + vec4(0.0, 0.0, 0.0, x.w);
    y = y.x * a + y.y * b + y.z * c + vec4(0.0, 0.0, 0.0, y.w);
    z = z.x * a + z.y * b + z.z * c + vec4(0.0, 0.0, 0.0, z.w);
#endif
#endif
}

vec3 WorldPosition() {
    vec4 x, y, z, p = vec4(vertexPosition, 1.0);
    WorldRows(x, y, z);
    return vec3(dot(x, p), dot(y, p), dot(z, p));
}

// Exact for stretched and mirrored objects too. Not of length 1.
vec3 WorldNormal() {
    vec4 x, y, z;
    WorldRows(x, y, z);
    vec3 a = cross(y.xyz, z.xyz), b = cross(z.xyz, x.xyz), c = cross(x.xyz, y.xyz);
    vec3 normal = vec3(dot(a, vertexNormal), dot(b, vertexNormal), dot(c, vertexNormal));
    return dot(x.xyz, a) < 0.0 ? -normal : normal;
}

vec3 WorldTangent() {
    vec4 x, y, z;
    WorldRows(x, y, z);
    vec3 t = vertexTangent.xyz;
    return vec3(dot(x.xyz, t), dot(y.xyz, t), dot(z.xyz, t));
}
#endif
