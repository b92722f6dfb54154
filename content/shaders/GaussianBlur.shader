@shader Ostrel/GaussianBlur
// Blurs a small texture, first horizontally, then vertically.
@value _blurSize float 0.5

uniform sampler2D _BGTex;
uniform float _blurSize;  // radius of the blur: 1 is twelve texels

vec4 Blur(vec2 place, vec2 texel) {
    const float Weights[5] = float[](0.2042, 0.1802, 0.1238, 0.0663, 0.0276);
    vec4 sum = texture(_BGTex, place) * Weights[0];
    for (int i = 1; i < 5; ++i) {
        vec2 away = texel * float(i) * 3.0 * _blurSize;
        sum += (texture(_BGTex, place + away) + texture(_BGTex, place - away)) * Weights[i];
    }
    return sum;
}
@include FullScreen.glsl

@pass Across
@state cull=off write=off test=8
@fragment
in vec2 uv;
out vec4 result;
void main() { result = Blur(uv, vec2(1.0 / float(textureSize(_BGTex, 0).x), 0.0)); }

@pass Upwards
@state cull=off write=off test=8
@fragment
in vec2 uv;
out vec4 result;
void main() { result = Blur(uv, vec2(0.0, 1.0 / float(textureSize(_BGTex, 0).y))); }
