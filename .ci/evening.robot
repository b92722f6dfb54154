# To the theatre, whose package isn't on the device yet, and back to the square. Whoever leaves while the market is
# still arriving finds errors in the log.
wait Stage/Board/Title
wait Stall/Board/Title
press TheatrePoster
press TheatreBar/Buttons/Clap
press TheatreBar/Buttons/Leave
wait TheatrePoster
