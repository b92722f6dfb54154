@shader Telvo/GPUAnimation/Sampler
// For figures whose bones stand in the scene: GPUAnimationSampler brings their matrices.
#define BONE_ARRAY 1
@include CrowdFigure.glsl
