@shader Ostrel/Vignette
// Darkens a frame from its edges. Pixels at which _Mask is bright get dark first. _MaskRange says how far the
// darkness has spread, from 0 to 1.
@value _MainTex texture black main
@value _Mask texture black
@value _MaskRange float 0
@value _CenterOffset float 0

@pass Vignette
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex;
uniform sampler2D _Mask;
uniform float _MaskRange;
uniform float _CenterOffset;
in vec2 uv;
out vec4 result;
void main() {
    vec4 colour = texture(_MainTex, uv);
    float mask = texture(_Mask, clamp(uv + vec2(_CenterOffset, 0.0), 0.0, 1.0)).r;
    float dark = smoothstep(1.0 - _MaskRange, 1.3 - _MaskRange, mask * 0.7);
    result = vec4(colour.rgb * (1.0 - 0.9 * dark), colour.a);
}
