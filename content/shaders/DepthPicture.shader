@shader Hidden/LUMO/Depth
// Draws each pixel's distance from the camera as a shade of grey: white is near, black is far away.

@pass Depth
@state cull=off write=off test=8
@vertex
@include FullScreen.glsl
@fragment
@include Common.glsl
@include SceneDepth.glsl
const float Half = 10.0;  // distance in metres that is drawn in medium grey
in vec2 uv;
out vec4 result;
void main() { result = vec4(vec3(Half / (Half + SceneDistance(uv))), 1.0); }
