@shader Fog
// Adds fog to a finished frame: it gets denser with the distance, and towards the ground. FogSetting in
// client/effects/FogFeature.h explains the values.
@value _FogParams vector 0 500 0 200
@value _FogParams2 vector 0.5 0 200 1
@value _FogColor colour 1 1 1 1
@value _SunFogColor colour 1 1 1 1

@pass Fog
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
@include Common.glsl
@include SceneDepth.glsl
uniform sampler2D _SourceTex;
uniform vec4 _FogParams;   // FarStart, FarEnd, HeightStart, HeightEnd
uniform vec4 _FogParams2;  // FogIntensity, HeightFarStart, HeightFarEnd, colorOffset
uniform vec4 _FogColor, _SunFogColor;
in vec2 uv;
out vec4 result;

float Part(float value, float from, float to) { return clamp((value - from) / max(to - from, 0.001), 0.0, 1.0); }

void main() {
    vec4 picture = texture(_SourceTex, uv);
    float distance = SceneDistance(uv);
    vec3 way = SceneWay(uv, distance);
    vec3 direction = normalize(way);
    float height = cameraPosition.y + way.y;
    float far = Part(distance, _FogParams.x, _FogParams.y);
    float low = (1.0 - Part(height, _FogParams.z, _FogParams.w)) * Part(distance, _FogParams2.y, _FogParams2.z);
    float amount = 1.0 - (1.0 - far) * (1.0 - low);
    // The sky has no distance, so let its fog thin out from the horizon upwards.
    if (texture(_CameraDepthTexture, uv).r >= 1.0) amount = 1.0 - smoothstep(0.0, 0.35, direction.y);
    float sunny = pow(max(dot(direction, sunDirection.xyz), 0.0), 8.0 / max(_FogParams2.w, 0.01));
    vec3 colour = mix(_FogColor.rgb, _SunFogColor.rgb, sunny);
    result = vec4(mix(picture.rgb, colour, amount * _FogParams2.x * _FogColor.a), picture.a);
}
