@shader Missing
// Replaces the shader of materials that have none, or whose shader doesn't compile.
@include Common.glsl

@pass Forward
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
out vec4 result;
void main() { result = vec4(1.0, 0.0, 0.9, 1.0); }
