@shader Telvo/GPUAnimation/Sampler
// For figures whose bones are objects in the scene. GPUAnimationSampler sets the bones' matrices.
#define BONE_ARRAY 1
@include CrowdFigure.glsl
