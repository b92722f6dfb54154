// For people by the thousand, whose pose stands in a texture. Their colours stand in the vertices, as light; alpha is
// how open the place is to the sky.
//
// Each is told its frame, or which of the _Animations it plays since when: first frame, the one after the last, what
// comes then (0 repeats, 1 plays once, 2 holds the last frame) and seconds. _FrameIdx shows one frame of them all.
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
