# The environments of the scene "Tools", while a film is written down and the camera flies
wait Chooser
press Env2/Area
key W 1
press Env3/Area
press Env1/Area
key UpArrow 1
