@shader Sky
// Draws the sky behind everything else: a colour gradient, the sun, and light clouds.
@queue 2500
@include Common.glsl
@include Light.glsl

@pass Sky
@state cull=off write=off test=4
@vertex
out vec3 direction;
void main() {
    vec2 corner = vec2(gl_VertexID == 1 ? 3.0 : -1.0, gl_VertexID == 2 ? 3.0 : -1.0);
    gl_Position = vec4(corner, 1.0, 1.0);
    vec4 far = inverseViewProjection * vec4(corner, 1.0, 1.0);
    direction = far.xyz / far.w - cameraPosition.xyz;
}
@fragment
in vec3 direction;
out vec4 result;

float Hash(vec2 p) {
    vec3 q = fract(vec3(p.xyx) * 0.1031);
    q += dot(q, q.yzx + 33.33);
    return fract((q.x + q.y) * q.z);
}

float Noise(vec2 p) {
    vec2 cell = floor(p), part = fract(p);
    part = part * part * (3.0 - 2.0 * part);
    return mix(mix(Hash(cell), Hash(cell + vec2(1, 0)), part.x),
               mix(Hash(cell + vec2(0, 1)), Hash(cell + vec2(1, 1)), part.x), part.y);
}

float Cloud(vec2 p) {
    float sum = 0.0, size = 0.5;
    for (int i = 0; i < 5; ++i) {
        sum += Noise(p) * size;
        p = mat2(1.6, 1.2, -1.2, 1.6) * p;
        size *= 0.5;
    }
    return sum;
}

void main() {
    vec3 way = normalize(direction);
    vec3 light = SkyLight(way, 0.0) * 1.35;
    float towardsSun = dot(way, sunDirection.xyz);
    float cloudy = 0.0;
    if (way.y > 0.01 && groundColour.w > 0.0) {
        // The clouds form a flat layer high above, which curves down towards the horizon.
        vec2 place = way.xz / (way.y + 0.12) * 1.1 + time.x * 0.004;
        float thick = Cloud(place * vec2(1.0, 1.7));
        cloudy = smoothstep(0.78 - 0.5 * groundColour.w, 1.02 - 0.35 * groundColour.w, thick);
        cloudy *= smoothstep(0.01, 0.2, way.y);
        float edge = 1.0 - cloudy;
        vec3 lit = cloudColour.rgb * (0.75 + 0.35 * way.y) + glowColour.rgb * (0.3 + edge) * pow(max(towardsSun, 0.0), 6.0);
        light = mix(light, lit, cloudy * 0.85);
    }
    light += sunColour.rgb * smoothstep(0.9996, 0.9998, towardsSun) * 2.0 * (1.0 - cloudy) * step(0.0, way.y);
    // Add a little noise, so that the gradient shows no bands.
    result = vec4(Expose(light) + (Hash(gl_FragCoord.xy) - 0.5) / 255.0, 1.0);
}
