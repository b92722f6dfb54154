@shader Ostrel/Reticle
// Draws the mark at the point that the user looks at, in front of everything else. The components Reticle and
// ReticleCountDown use it with _CountDown 0 and 1. They set the global values _Reticle and _ReticleColor.
@queue 3900
@tag RenderType Transparent
@value _CountDown integer 0
@include Common.glsl

@pass Forward
@state cull=0 write=0 test=8 source=5 destination=10
@vertex
out vec2 place;
void main() {
    place = vertexPosition.xy * 2.0;
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
}
@fragment
uniform vec4 _Reticle;
uniform vec4 _ReticleColor;
uniform int _CountDown;
in vec2 place;
out vec4 result;

float Ring(float distance, float radius, float width) {
    float soft = fwidth(distance);
    return 1.0 - smoothstep(width, width + soft, abs(distance - radius));
}

void main() {
    float distance = length(place);
    if (_CountDown == 0) {
        // _Reticle is: radius of the ring; radius of the dot, or a negative number for no dot; outer radius
        // of the ring; width of its soft edge.
        float ring = 1.0 - smoothstep(0.0, _Reticle.w, abs(distance - _Reticle.x) - (_Reticle.z - _Reticle.x));
        float dot = _Reticle.y < 0.0 ? 0.0 : 1.0 - smoothstep(_Reticle.y - 0.05, _Reticle.y, distance);
        result = vec4(_ReticleColor.rgb, max(ring, dot));
    } else {
        // _Reticle is: radius of the disc; opacity of the disc; radius of the inner ring; radius of the outer
        // ring, or a negative number for no outer ring.
        float disc = (1.0 - smoothstep(_Reticle.x - 0.03, _Reticle.x, distance)) * _Reticle.y * 0.6;
        float rings = Ring(distance, _Reticle.z, 0.025);
        if (_Reticle.w > 0.0) rings = max(rings, Ring(distance, _Reticle.w, 0.035));
        result = vec4(mix(vec3(0.08, 0.11, 0.18), vec3(1.0), rings), max(disc, rings));
    }
    if (result.a < 0.004) discard;
}
