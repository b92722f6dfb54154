# Every switch of the scene "Effects". While the first is on, each frame is drawn.
wait Switches
press Switches/Buttons/Boxes
press Switches/Buttons/Bloom
press Switches/Buttons/Fog
press Switches/Buttons/Depth
press Switches/Buttons/Copy
press Switches/Buttons/Blur
press Switches/Buttons/Outline
press Switches/Buttons/Brightness
press Switches/Buttons/GlowAll
press Switches/Buttons/GlowVisible
press Switches/Buttons/GlowHidden
press Switches/Buttons/GlowBoth
press Switches/Buttons/GlowSilhouette
press Switches/Buttons/Boxes
