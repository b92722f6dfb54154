// For effects over a camera's picture: where the solid things in it stand. Needs Common.glsl.

uniform sampler2D _CameraDepthTexture;

// Metres along the camera's look.
float SceneDistance(vec2 place) {
    return 1.0 / mix(range.z, range.w, texture(_CameraDepthTexture, place).r);
}

// From the camera to what is seen there, in the world.
vec3 SceneWay(vec2 place, float distance) {
    vec2 edge = place * 2.0 - 1.0 - vec2(projection[2][0], projection[2][1]);
    vec3 way = vec3(edge / vec2(projection[0][0], projection[1][1]), 1.0) * distance;
    return transpose(mat3(view)) * way;
}
