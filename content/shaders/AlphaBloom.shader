@shader AlphaBloom
// Bloom: makes bright parts of the frame glow. The glow is added as linear light, so that dark parts of the
// frame stay dark.
@value _MainTex texture black main
@value _Params vector 0.7 5 0.8 1
@value _Bloom_Params vector 1 1 1 1
@value _BlendColor colour 1 1 1 1
// _USE_RGBM: stores the glow in textures with 8-bit colours, and its brightness in their alpha.
@keywords _USE_RGBM
@include Common.glsl
@include FullScreen.glsl

uniform sampler2D _SourceTexCustom, _SourceTexCustomLowMip, _Bloom_Texture;
uniform vec4 _Params;  // spread, highest brightness, threshold, how strongly bright glow is dimmed
uniform vec4 _Bloom_Params;  // strength, tint
uniform vec4 _BlendColor;

float Brightest(vec3 light) { return max(light.r, max(light.g, light.b)); }

#ifdef _USE_RGBM
const float Most = 8.0;
vec4 Store(vec3 light) {
    light /= Most;
    float scale = ceil(clamp(Brightest(light), 1.0 / 255.0, 1.0) * 255.0) / 255.0;
    return vec4(light / scale, scale);
}
vec3 Load(sampler2D glow, vec2 place) {
    vec4 stored = texture(glow, place);
    return stored.rgb * stored.a * Most;
}
#else
vec4 Store(vec3 light) { return vec4(light, 1.0); }
vec3 Load(sampler2D glow, vec2 place) { return texture(glow, place).rgb; }
#endif

// Blurs over nine texels in a line. Takes only five samples: the outer four lie between two texels, which the
// texture filter mixes.
vec3 Blur(sampler2D glow, vec2 place, vec2 texel) {
    return Load(glow, place) * 0.227027 +
           (Load(glow, place + texel * 1.384615) + Load(glow, place - texel * 1.384615)) * 0.316216 +
           (Load(glow, place + texel * 3.230769) + Load(glow, place - texel * 3.230769)) * 0.070270;
}

@pass Bright
@state cull=off write=off test=8
@fragment
in vec2 uv;
out vec4 result;
vec3 Bright(vec2 place) {
    vec3 light = min(ToLight(texture(_SourceTexCustom, place).rgb), vec3(_Params.y));
    return light * smoothstep(_Params.z, _Params.z + 0.2, Brightest(light));
}
void main() {
    vec2 texel = 1.0 / vec2(textureSize(_SourceTexCustom, 0));
    result = Store((Bright(uv - texel) + Bright(uv + texel) + Bright(uv + vec2(texel.x, -texel.y)) +
                    Bright(uv + vec2(-texel.x, texel.y))) * 0.25);
}

@pass Across
@state cull=off write=off test=8
@fragment
in vec2 uv;
out vec4 result;
void main() {
    result = Store(Blur(_SourceTexCustom, uv, vec2(1.0 / float(textureSize(_SourceTexCustom, 0).x), 0.0)));
}

@pass Upwards
@state cull=off write=off test=8
@fragment
in vec2 uv;
out vec4 result;
void main() {
    result = Store(Blur(_SourceTexCustom, uv, vec2(0.0, 1.0 / float(textureSize(_SourceTexCustom, 0).y))));
}

@pass Join
@state cull=off write=off test=8
@fragment
in vec2 uv;
out vec4 result;
void main() {
    result = Store(mix(Load(_SourceTexCustom, uv), Load(_SourceTexCustomLowMip, uv), _Params.x));
}

@pass Blend
@state cull=off write=off test=8
@fragment
in vec2 uv;
out vec4 result;
void main() {
    vec4 picture = texture(_SourceTexCustom, uv);
    vec3 glow = Load(_Bloom_Texture, uv) * _Bloom_Params.x * _Bloom_Params.yzw * _BlendColor.rgb * _BlendColor.a;
    glow /= 1.0 + _Params.w * Brightest(glow);
    // Square and square root approximate the conversion from sRGB and back. Where there's no glow, the colour
    // doesn't change at all.
    result = vec4(sqrt(picture.rgb * picture.rgb + glow), picture.a);
}
