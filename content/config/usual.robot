# Brings a user to the square: agrees to the terms, enters as a visitor, and closes the windows that open by
# themselves.
always Agree
always Visitor
always CloseButton
