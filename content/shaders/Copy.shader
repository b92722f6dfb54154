@shader Copy
// Copies a texture to the target, including its alpha.
@value _MainTex texture black main

@pass Copy
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex;
in vec2 uv;
out vec4 result;
void main() { result = texture(_MainTex, uv); }
