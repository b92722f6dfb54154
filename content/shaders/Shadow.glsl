// The pass that draws opaque objects into the shadow map.
@pass Shadow
@state cull=_Cull
@vertex
uniform vec4 _MainTex_ST;
out vec2 uv;
void main() {
    uv = vertexUv * _MainTex_ST.xy + _MainTex_ST.zw;
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
}
@fragment
in vec2 uv;
#ifdef _CUTOFF
uniform sampler2D _MainTex;
uniform vec4 _Color;
uniform float _Cutoff;
#endif
void main() {
#ifdef _CUTOFF
    if (texture(_MainTex, uv).a * _Color.a < _Cutoff) discard;
#endif
}
