@shader Custom/BillboardAnim
// Draws distant people as billboards, with animations from a sprite sheet. A vertex has its corner of the
// cell (vertexUv), and the start time and the index of its animation (vertexUv1).
//
// The sheet has _NCol columns of cells, and each cell has _Width by _Height pixels. The first cell is in the
// upper left corner.
@queue 3000
@tag RenderType Transparent
@value _MainTex texture white main
@value _Width float 1
@value _Height float 1
@value _NCol float 1
@value _DefaultAnimIdx float 0
@value _Animations vector 0 0 0 1
@include Common.glsl

@pass Forward
@state cull=off write=off source=5 destination=10
@vertex
uniform sampler2D _MainTex;
uniform vec4 _Animations[16];
uniform float _Width, _Height, _NCol, _DefaultAnimIdx;
out vec2 uv;

// Returns how many times the animation has played since its start; 1.5 is one and a half times.
float Played(vec4 animation, float since) { return max(time.x - since, 0.0) / max(animation.w, 0.01); }

void main() {
    vec4 animation = _Animations[int(vertexUv1.y + 0.5)];
    float played = Played(animation, vertexUv1.x);
    if (animation.z == 1.0 && played >= 1.0) {
        animation = _Animations[int(_DefaultAnimIdx + 0.5)];
        played = fract(Played(animation, vertexUv1.x));
    } else {
        played = animation.z == 0.0 ? fract(played) : min(played, 0.9999);
    }
    float frame = animation.x + floor(played * (animation.y - animation.x + 1.0));
    vec2 cell = vec2(mod(frame, _NCol), floor(frame / _NCol));
    vec2 at = (cell + vec2(vertexUv.x + 0.5, 0.5 - vertexUv.y)) * vec2(_Width, _Height) / vec2(textureSize(_MainTex, 0));
    uv = vec2(at.x, 1.0 - at.y);
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
}
@fragment
uniform sampler2D _MainTex;
in vec2 uv;
out vec4 result;
void main() {
    result = texture(_MainTex, uv);
    if (result.a < 0.02) discard;
}
