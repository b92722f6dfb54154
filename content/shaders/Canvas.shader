@shader Canvas
// Draws widgets and text: a texture, multiplied by the vertex colour. The result has premultiplied alpha, so
// that an opaque target stays opaque.
@queue 3000
@tag RenderType Transparent
@value _MainTex texture white main
@value _ZTest integer 4
@keywords _OVERLAY
@include Common.glsl

@pass Forward
@state cull=off write=off test=_ZTest source=1 destination=10
@vertex
#ifdef _OVERLAY
uniform vec4 _PixelsToClip;
#endif
out vec2 uv;
out vec4 tint;
void main() {
    uv = vertexUv;
    tint = vertexColour;
    vec3 place = WorldPosition();
#ifdef _OVERLAY
    gl_Position = vec4(place.xy * _PixelsToClip.xy - 1.0, 0.0, 1.0);
#else
    gl_Position = viewProjection * vec4(place, 1.0);
#endif
}
@fragment
uniform sampler2D _MainTex;
in vec2 uv;
in vec4 tint;
out vec4 result;
void main() {
#ifdef _OVERLAY
    vec4 colour = texture(_MainTex, uv) * tint;
#else
    // Take four samples for each pixel. With just one, thin strokes of small letters would have gaps.
    vec2 right = dFdx(uv) * 0.25, up = dFdy(uv) * 0.25;
    vec4 colour = (texture(_MainTex, uv + right + up) + texture(_MainTex, uv + right - up) +
                   texture(_MainTex, uv - right + up) + texture(_MainTex, uv - right - up)) * 0.25 * tint;
#endif
    result = vec4(colour.rgb * colour.a, colour.a);
}
