@shader Telvo/GPUAnimation/LumoAnimatorNormal
#define _NORMAL 1
@include CrowdFigure.glsl
