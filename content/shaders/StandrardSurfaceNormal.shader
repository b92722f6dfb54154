@shader Telvo/GPUAnimation/Standrard Surface Normal
#define _NORMAL 1
@include CrowdFigure.glsl
