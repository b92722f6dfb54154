@shader Hidden/LUMO/Depth
// How far away everything is: white is near, black far.

@pass Depth
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
@include Common.glsl
@include SceneDepth.glsl
const float Half = 10.0;  // metres at which it is grey
in vec2 uv;
out vec4 result;
void main() { result = vec4(vec3(Half / (Half + SceneDistance(uv))), 1.0); }
