// What is seen at a pixel, in four numbers, until its light is worked out.
//
// Normal; distance; colour and occlusion; lamps that reach there, roughness, and softness or metal.

uint PackKind(float roughness, float metallic, float soft) {
    // Nothing is both metal and soft.
    float kind = metallic > 0.0 ? 128.0 + metallic * 127.0 : soft * 127.0;
    return uint(roughness * 127.0 + 0.5) << 17 | uint(kind + 0.5) << 24;
}

#ifdef FRAGMENT
uvec4 PackSurface(Surface s, float distance, uint lampsAndKind) {
    // Onto an octahedron whose lower half is folded up around the upper one.
    vec3 n = s.normal / (abs(s.normal.x) + abs(s.normal.y) + abs(s.normal.z));
    vec2 side = vec2(n.x < 0.0 ? -1.0 : 1.0, n.z < 0.0 ? -1.0 : 1.0);
    vec2 unfolded = n.y < 0.0 ? (1.0 - abs(n.zx)) * side : n.xz;
    return uvec4(packSnorm2x16(unfolded), floatBitsToUint(distance),
                 packUnorm4x8(vec4(sqrt(s.colour), s.occlusion)), lampsAndKind);
}

// `way` leads from the camera to the pixel at distance 1.
Surface UnpackSurface(uvec4 numbers, vec3 way, out uvec2 reaching) {
    vec2 unfolded = unpackSnorm2x16(numbers.x);
    vec4 colour = unpackUnorm4x8(numbers.z);
    float kind = float(numbers.w >> 24);
    float up = 1.0 - abs(unfolded.x) - abs(unfolded.y), below = max(-up, 0.0);
    vec3 n = vec3(unfolded.x + (unfolded.x < 0.0 ? below : -below), up,
                  unfolded.y + (unfolded.y < 0.0 ? below : -below));
    reaching = uvec2(numbers.w & 0xffffu, numbers.w & 0x10000u);
    Surface s;
    s.position = cameraPosition.xyz + way * uintBitsToFloat(numbers.y);
    s.normal = normalize(n);
    s.view = normalize(-way);
    s.colour = colour.rgb * colour.rgb;
    s.roughness = float(numbers.w >> 17 & 127u) / 127.0;
    s.metallic = max((kind - 128.0) / 127.0, 0.0);
    s.occlusion = colour.a;
    s.soft = kind < 128.0 ? kind / 127.0 : 0.0;
    s.glow = vec3(0.0);
    return s;
}
#endif
