// Draws crowds of thousands of people. Their poses come from _boneTexture, which has all frames of all
// animations. Vertex colours are linear, and their alpha is the share of the sky that is visible from the
// vertex.
//
// Which frame a person shows depends on three values:
//
// - If _FrameIdx isn't negative, everybody with this material shows that frame.
// - Otherwise, if the person's _AniIdx isn't negative, the person plays _Animations[_AniIdx] from the time
//   _StartTime on.
// - Otherwise, the person shows `frameIndex`.
//
// Each element of _Animations contains: the first frame; the frame after the last one; what happens at the
// end (0 repeats, 1 returns to the first frame and stops, 2 holds the last frame); the duration in seconds.
@queue 2000
@tag RenderType Opaque
@value _Color colour 1 1 1 1
@value _MainTex texture white main
@value _MainTex_ST vector 1 1 0 0
@value _Roughness float 0.85
@value _Metallic float 0
@value _Soft float 0.6
@value _Emission colour 0 0 0 1
@value _Cutoff float 0.5
@value _Cull integer 2
@value _NormalTex texture normal
@value _NormalScale float 1
@value _boneTexture texture black
@value _boneTextureBlockWidth float 1
@value _boneTextureSize float 1
@value frameIndex integer 0 instance
@value _StartTime float 0 instance
@value _AniIdx float -1 instance
@value _FrameIdx integer -1
@value _Animations vector 0 1 0 1
@keywords _SHADOWLESS
#ifndef BONE_ARRAY
#define BONE_TEXTURE 1
#endif
@include Common.glsl
@include Light.glsl

@pass Forward
@state cull=2
@vertex
@include Surface.glsl
void main() { PlaceSurface(); }
@fragment
@include Surface.glsl
out vec4 result;
void main() {
    float opacity;
    result = vec4(LitSurface(opacity), 1.0);
}

@include SurfacePass.glsl

@pass Shadow
@state cull=2
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
void main() {}
