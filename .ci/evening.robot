# To the theatre, whose package isn't on the device yet, and back to the square.
press TheatrePoster
press TheatreBar/Buttons/Clap
press TheatreBar/Buttons/Leave
wait TheatrePoster
