# What a user without wishes does on the way to the square: agrees to the terms, enters as a visitor, and closes
# what opens by itself.
always Agree
always Visitor
always CloseButton
