// For effects that need to know how far away the objects in a frame are. Include Common.glsl first.

uniform sampler2D _CameraDepthTexture;

// Returns the distance of the opaque object that is visible at a point of the frame, in metres along the
// camera's forward axis. `place` goes from 0 to 1 across the frame.
float SceneDistance(vec2 place) {
    return 1.0 / mix(range.z, range.w, texture(_CameraDepthTexture, place).r);
}

// Returns the vector from the camera to that object, in world space. `distance` comes from SceneDistance().
vec3 SceneWay(vec2 place, float distance) {
    vec2 edge = place * 2.0 - 1.0 - vec2(projection[2][0], projection[2][1]);
    vec3 way = vec3(edge / vec2(projection[0][0], projection[1][1]), 1.0) * distance;
    return transpose(mat3(view)) * way;
}
