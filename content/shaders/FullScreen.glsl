// Vertex stage for passes that draw over their whole target. Makes one large triangle, on which `uv` goes
// from 0 to 1 across the target.

#ifdef VERTEX
out vec2 uv;
void main() {
    uv = vec2(gl_VertexID == 1 ? 2.0 : 0.0, gl_VertexID == 2 ? 2.0 : 0.0);
    gl_Position = vec4(uv * 2.0 - 1.0, 0.0, 1.0);
}
#endif
