// Calculates the light that a surface sends to the camera, and converts light to the colours of the screen.

#ifdef FRAGMENT
uniform highp sampler2DArrayShadow _ShadowTexture;

struct Surface {
    vec3 position, normal, view;
    vec3 colour;      // linear, not sRGB
    float roughness;  // from 0 (mirror) to 1 (chalk)
    float metallic;
    float occlusion;  // share of the sky that is visible from the surface, from 0 to 1
    float soft;       // for skin and cloth: how far light reaches around to the shadow side, from 0 to 1
    vec3 glow;
};

// Returns the same as smoothstep(0.0, 1.0, way), but without a division.
float Ease(float way) {
    way = clamp(way, 0.0, 1.0);
    return way * way * (3.0 - 2.0 * way);
}

// Returns the light that comes from a direction: from the sky, without clouds and the sun's disc, or from the
// ground. `blur` softens the horizon.
vec3 SkyLight(vec3 direction, float blur) {
    float up = direction.y;
    float low = 1.0 - clamp(up, 0.0, 1.0);
    vec3 sky = mix(zenithColour.rgb, horizonColour.rgb, low * low * low * sqrt(low));
    float towardsSun = max(dot(direction, sunDirection.xyz), 0.0);
    float sun4 = towardsSun * towardsSun * towardsSun * towardsSun, sun8 = sun4 * sun4;
    sky += glowColour.rgb * (0.35 * sun4 + 0.5 * sun8 * sun8 * sun8) * exp(-4.0 * max(up, 0.0));
    return mix(groundColour.rgb, sky, smoothstep(-0.12, 0.02 + blur, up));
}

// Returns the average light from sky and ground that reaches a surface with this normal.
vec3 SkyAround(vec3 normal) {
    vec3 above = mix(horizonColour.rgb, zenithColour.rgb, 0.45 + 0.3 * normal.y);
    // Add the glow on the sun's side, and also on the opposite side, where the surroundings reflect the
    // sunlight.
    float sunny = dot(normal, sunDirection.xyz);
    above += glowColour.rgb * 0.25 * sunny * sunny;
    return mix(groundColour.rgb, above, Ease((normal.y + 1.0) * 0.588));
}

#ifdef _SHADOWLESS
float Shadow(vec3 position, vec3 normal, float soft, float depth) { return 1.0; }
#else
// Takes a sample of the shadow map. Returns 1 if the sun reaches the point `at`, 0 if it doesn't, and values
// between them at the edges of shadows. `right` and `up` move the point along the surface, in units of
// `step`: xy is the step in the shadow map, and zw the change of depth that belongs to it.
float Reached(vec3 at, float layer, vec4 step, float right, float up) {
    return texture(_ShadowTexture, vec4(at.x + right * step.x, at.y + up * step.y, layer,
                                        at.z + right * step.z + up * step.w));
}

float Shadow(vec3 position, vec3 normal, float soft, float depth) {
    float strength = sunDirection.w * Ease((1.0 - depth / sunColour.w) * 6.67);
    // Convert the point to coordinates in the shadow map. Use the near part if it contains the point, since
    // that has finer detail than the far part.
    mat3 axes = mat3(sunAxes[0].xyz, sunAxes[1].xyz, sunAxes[2].xyz);
    vec3 place = position * axes, turned = normal * axes;
    vec3 at = place * shadowScales[0].xyz + shadowPlaces[0].xyz;
    bool near = all(lessThan(abs(at - 0.5), vec3(0.48, 0.48, 0.49)));
    vec4 scale = near ? shadowScales[0] : shadowScales[1];
    at = near ? at : place * scale.xyz + shadowPlaces[1].xyz;
    at.z = min(at.z, 1.0);
    // `slope`: by how much the surface's depth changes from one texel to the next. Subtract that from the
    // point's depth, or the surface would cast shadows on itself.
    vec2 slope = turned.xy * (scale.z * scale.w / max(-turned.z, 0.12));
    at.z -= abs(slope.x) + abs(slope.y) + 0.0002;
    // Round objects have fewer triangles in the shadow map, so they are flatter there. Move the point
    // outwards a little, or their sides would get false shadows.
    at += turned * scale.xyz * (2.5 * scale.w);
    // On skin and cloth (`soft`), light reaches around to the shadow side. Move the point up to 15 cm towards
    // the sun there, or the surface's own triangles would cast stripes on it.
    at.z -= soft * 0.15 * scale.z * Ease(1.0 + 2.0 * turned.z);
    // Take six samples around the point, no two of them in the same row or column, so that shadows have
    // smooth edges in all directions. Always take all six: software renderers are slower if a loop can skip
    // some.
    float wide = near ? 2.1 : 1.3, layer = near ? 0.0 : 1.0;
    vec4 step = wide * vec4(scale.xy * scale.w, slope);
    float light = Reached(at, layer, step, 0.97, 0.26) + Reached(at, layer, step, 0.26, 0.97) +
                  Reached(at, layer, step, -0.71, 0.71) + Reached(at, layer, step, -0.97, -0.26) +
                  Reached(at, layer, step, -0.26, -0.97) + Reached(at, layer, step, 0.71, -0.71);
    return mix(1.0, light / 6.0, strength);
}
#endif

// Returns how strongly a surface reflects a light towards the camera. x: diffuse reflection. y: light that
// has passed through skin or cloth. z: specular reflection. `towards` is the direction to the light. `seen`
// is the cosine of the angle between the normal and the direction to the camera.
vec3 Answer(Surface s, vec3 towards, float seen) {
    float facing = dot(s.normal, towards);
    float wrap = s.soft * 0.5;
    float lit = clamp((facing + wrap) / (1.0 + wrap), 0.0, 1.0);
    float through = Ease(lit * 4.0) * Ease((0.6 - lit) * 2.857);
    // Specular reflection depends on the angle between the normal and the half vector, `towards + s.view`.
    // `middle` is the squared length of the half vector. Calculating with that saves a square root.
    float middle = max(2.0 + 2.0 * dot(towards, s.view), 1e-3), along = max(facing + seen, 0.0);
    float a = s.roughness * s.roughness, a2 = a * a;
    float d = middle - along * along * (1.0 - a2);
    float spread = a2 / (a * 4.0 + 2.0) * middle * middle / (d * d * max(middle * 0.25, 0.1));
    return vec3(lit, through, min(spread, 40.0) * max(facing, 0.0));
}

float Brightest(vec3 light) { return max(light.r, max(light.g, light.b)); }

// Returns the light that a surface sends to the camera. `reaching.x` has a bit for each lamp that reaches the
// object. `reaching.y` is 0 if the object receives shadows from the sun.
vec3 Shine(Surface s, uvec2 reaching) {
    vec3 diffuse = s.colour * (1.0 - s.metallic);
    vec3 mirror = mix(vec3(0.04), s.colour, s.metallic);
    float depth = distance(s.position, cameraPosition.xyz), seen = dot(s.normal, s.view);

    float shadow = 1.0;
    if (reaching.y == 0u)
        shadow = dot(s.normal, sunDirection.xyz) > -0.5 * s.soft ? Shadow(s.position, s.normal, s.soft, depth) : 0.0;
    vec3 answer = Answer(s, sunDirection.xyz, seen) * shadow;
    vec3 plain = sunColour.rgb * answer.x, through = sunColour.rgb * answer.y, shine = sunColour.rgb * answer.z;

    // Limit the light on surfaces right beside a lamp to what the screen can show. The limit is higher for
    // dark surfaces, since they reflect less.
    float most = 0.6 / (zenithColour.w * max(Brightest(diffuse), 0.3));
    // The loop tests its condition at the end. If it did so at the start, software renderers would execute
    // the body once more before they leave the loop.
    if (reaching.x != 0u) do {
        Lamp lamp = lamps[findLSB(reaching.x)];
        reaching.x &= reaching.x - 1u;
        vec3 way = lamp.place.xyz - s.position;
        float squared = dot(way, way), reach = squared * lamp.place.w;
        float end = clamp(1.0 - reach * reach, 0.0, 1.0), nearness = inversesqrt(squared);
        vec3 towards = way * nearness;
        float cone = clamp(-dot(towards, lamp.direction.xyz) - lamp.colour.w, 0.0, 1.0);
        float strength = min(nearness * nearness, most * lamp.direction.w);
        vec3 light = lamp.colour.rgb * (end * end * cone * strength);
        answer = Answer(s, towards, seen);
        plain += light * answer.x;
        through += light * answer.y;
        shine += light * answer.z;
    } while (reaching.x != 0u);
    // Light that has passed through skin or cloth has a warmer colour.
    vec3 sum = s.glow + diffuse * (plain + through * s.soft * vec3(0.2, 0.08, 0.04)) + mirror * shine;

    vec3 bounced = reflect(-s.view, s.normal);
    float rim = 1.0 - max(seen, 0.0), rim3 = rim * rim * rim;
    vec3 fresnel = mirror + (max(vec3(1.0 - s.roughness), mirror) - mirror) * rim3 * rim * rim;
    float blur = s.roughness * s.roughness;
    vec3 mirrored = mix(SkyLight(bounced, blur), SkyAround(bounced), blur);
    vec3 around = SkyAround(s.normal);
    sum += horizonColour.w * s.occlusion * (diffuse * around + fresnel * mirrored * (1.0 - 0.6 * blur));
    // Skin and cloth look brighter at their edges, where they catch more light from the sky.
    return sum + horizonColour.w * s.occlusion * s.soft * diffuse * around * 0.6 * rim3;
}

// Converts light to the colours of the screen. Very bright colours turn towards white, as in a photograph.
vec3 Expose(vec3 light) {
    vec3 x = light * zenithColour.w;
    float peak = Brightest(x);
    x = mix(x, vec3(peak), 0.45 * Ease((peak - 0.5) * 0.2857));
    x = (x * (2.43 * x + 0.03)) / (x * (2.35 * x + 0.62) + 0.15);
    return ToScreen(clamp(x, 0.0, 1.0));
}
#endif
