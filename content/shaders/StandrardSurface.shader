@shader Telvo/GPUAnimation/Standrard Surface
@include CrowdFigure.glsl
