@shader Telvo/GPUAnimation/LumoAnimator
@include CrowdFigure.glsl
