@shader Ostrel/Glow
// Draws a glow around an object: the object's shape, blurred, except for what the mask covers.
@value _MainTex texture black main
@value _GlowStrength float 1
@value _GlowRange float 1
@value _LightPower float 1
@value _GlowColor colour 1 1 1 1
@value _AplpaPrecent float 1
@value _ZTest float 8
@include Common.glsl

uniform float _GlowRange;  // radius of the glow: 1 is a fortieth of the frame's height

#ifdef FRAGMENT
// Blurs a shape along `axis`. `without` is 1 to leave out its visible part, otherwise 0. Takes twelve samples
// to each side, so that the glow has no visible steps.
float Spread(sampler2D shape, vec2 place, vec2 axis, float without) {
    vec2 size = vec2(textureSize(shape, 0));
    vec2 way = axis * _GlowRange * size.y / 40.0 / size;
    float sum = 0.0, weights = 0.0;
    for (int i = -12; i <= 12; ++i) {
        float part = float(i) / 12.0, weight = exp(-3.0 * part * part);
        vec2 there = texture(shape, place + way * part).rg;
        sum += (there.r - there.g * without) * weight;
        weights += weight;
    }
    return sum / weights;
}
#endif

@pass Shape
@include GlowShape.glsl

@pass Across
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex;
in vec2 uv;
out vec4 result;
uniform float _ZTest;
void main() { result = vec4(Spread(_MainTex, uv, vec2(1.0, 0.0), _ZTest == 5.0 ? 1.0 : 0.0)); }

@pass Upwards
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex;
in vec2 uv;
out vec4 result;
void main() { result = vec4(Spread(_MainTex, uv, vec2(0.0, 1.0), 0.0)); }

@pass Light
@state cull=off write=off test=8 source=5 destination=10
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex, _GlowMaskTex;
uniform vec4 _GlowColor;
uniform float _GlowStrength, _LightPower, _AplpaPrecent;
in vec2 uv;
out vec4 result;
void main() {
    // At a straight edge of the object, only half of the samples hit the shape. Double the result, so that
    // the glow begins with full strength.
    float light = min(texture(_MainTex, uv).r * 2.0, 1.0);
    float opacity = min(light * _GlowStrength, 1.0) * (1.0 - texture(_GlowMaskTex, uv).r);
    result = vec4(_GlowColor.rgb * _LightPower, opacity * _AplpaPrecent * _GlowColor.a);
}
