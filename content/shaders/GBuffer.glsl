// The G-buffer's format for deferred shading: packs a pixel's Surface into four numbers.
//
// - x: the normal
// - y: the distance from the camera, along its forward axis
// - z: colour and occlusion, 8 bits each
// - w: lamps that reach the object (16 bits), whether it ignores shadows (1 bit), roughness (7 bits), and
//   metallic or soft (8 bits)

uint PackKind(float roughness, float metallic, float soft) {
    // No surface is both metallic and soft, so they share a number: up to 127 it's soft, above that metallic.
    float kind = metallic > 0.0 ? 128.0 + metallic * 127.0 : soft * 127.0;
    return uint(roughness * 127.0 + 0.5) << 17 | uint(kind + 0.5) << 24;
}

#ifdef FRAGMENT
uvec4 PackSurface(Surface s, float distance, uint lampsAndKind) {
    // Project the normal onto an octahedron, and unfold the lower half around the upper one. The result needs
    // only two numbers.
    vec3 n = s.normal / (abs(s.normal.x) + abs(s.normal.y) + abs(s.normal.z));
    vec2 side = vec2(n.x < 0.0 ? -1.0 : 1.0, n.z < 0.0 ? -1.0 : 1.0);
    vec2 unfolded = n.y < 0.0 ? (1.0 - abs(n.zx)) * side : n.xz;
    return uvec4(packSnorm2x16(unfolded), floatBitsToUint(distance),
                 packUnorm4x8(vec4(sqrt(s.colour), s.occlusion)), lampsAndKind);
}

// Reverses PackSurface(). `way` is the vector from the camera to the pixel, with a length of 1 along the
// camera's forward axis. `reaching` gets the lamps that reach the object, and whether it ignores shadows.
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
