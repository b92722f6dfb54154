@shader Ostrel/SeatId
// Draws an object in the colour _SeatID, without lighting. SeatsPool writes a seat's number into that colour,
// and reads the pixels to find out which seats are visible.
@value _SeatID colour 0 0 0 0 instance
@include Common.glsl

@pass Forward
@state cull=2
@vertex
flat out vec4 seat;
void main() {
    seat = _SeatID;
    gl_Position = viewProjection * vec4(WorldPosition(), 1.0);
}
@fragment
flat in vec4 seat;
out vec4 result;
void main() { result = seat; }
