@shader BrightnessSaturationAndContrast
// Changes the brightness, saturation and contrast of a finished frame. The value 1 changes nothing.
@value _MainTex texture black main
@value _Brightness float 1
@value _Saturation float 1
@value _Contrast float 1

@pass Picture
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex;
uniform float _Brightness;
uniform float _Saturation;
uniform float _Contrast;
in vec2 uv;
out vec4 result;
void main() {
    vec4 picture = texture(_MainTex, uv);
    vec3 colour = picture.rgb * _Brightness;
    colour = mix(vec3(dot(colour, vec3(0.2126, 0.7152, 0.0722))), colour, _Saturation);
    result = vec4(mix(vec3(0.5), colour, _Contrast), picture.a);
}
