@shader Unlit
// Draws a texture in its own colours, without lighting.
@tag RenderType Opaque
@value _Color colour 1 1 1 1
@value _MainTex texture white main
@value _MainTex_ST vector 1 1 0 0
@value _SrcBlend integer 1
@value _DstBlend integer 0
@value _ZWrite integer 1
@value _ZTest integer 4
@value _Cull integer 2
@include Common.glsl

@pass Forward
@state cull=_Cull write=_ZWrite test=_ZTest source=_SrcBlend destination=_DstBlend
@vertex
uniform vec4 _MainTex_ST;
out vec2 uv;
out vec4 tint;
void main() {
    uv = vertexUv * _MainTex_ST.xy + _MainTex_ST.zw;
    tint = vertexColour;
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
}
@fragment
uniform sampler2D _MainTex;
uniform vec4 _Color;
in vec2 uv;
in vec4 tint;
out vec4 result;
void main() { result = texture(_MainTex, uv) * _Color * tint; }
