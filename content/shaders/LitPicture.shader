@shader LitPicture
// Lights all that the pass Surface has left, where there is anything.
@value _MainTex texture black main
@keywords _SHADOWLESS
@include Common.glsl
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
}
@fragment
@include SurfaceNumbers.glsl
uniform highp usampler2D _MainTex;
in vec3 way;
out vec4 result;
void main() {
    uvec2 reaching;
    Surface s = UnpackSurface(texelFetch(_MainTex, ivec2(gl_FragCoord.xy), 0), way, reaching);
    result = vec4(Expose(Shine(s, reaching)), 1.0);
}
