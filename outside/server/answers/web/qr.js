// qr(text) returns a QR code as SVG text. The text may have up to 106 bytes in UTF-8. The code has error
// correction level M.

// For each size of QR codes: number of data bytes, of error correction bytes in each block, and of blocks.
const sizes = [[16, 10, 1], [28, 16, 1], [44, 26, 1], [64, 18, 2], [86, 24, 2], [108, 16, 4]];

// Tables for multiplication in the finite field with 256 elements: powers of 2, and logarithms to base 2.
const powers = [1], logs = [];
for (let i = 0; i < 255; ++i) {
  logs[powers[i]] = i;
  powers.push(powers[i] < 128 ? powers[i] * 2 : (powers[i] * 2) ^ 0x11d);
}
const times = (a, b) => (a && b ? powers[(logs[a] + logs[b]) % 255] : 0);

// Returns the error correction bytes of a block: the remainder when its data, as a polynomial, is divided by
// (x - 1)(x - 2)(x - 4)...
function correction(data, count) {
  let divisor = [1];
  for (let i = 0; i < count; ++i) {
    const next = [...divisor, 0];
    divisor.forEach((factor, at) => { next[at + 1] ^= times(factor, powers[i]); });
    divisor = next;
  }
  const rest = [...data, ...Array(count).fill(0)];
  for (let i = 0; i < data.length; ++i) {
    const lead = rest[i];
    divisor.forEach((factor, at) => { rest[i + at] ^= times(factor, lead); });
  }
  return rest.slice(data.length);
}

// Returns the bytes of the code: first the data bytes, then the error correction bytes. Both take one byte
// from each block in turn. The data is the length of the text, the text, and padding.
function encode(text, [room, extra, count]) {
  const bits = [4, 8, ...text].flatMap((value, at) => {
    const width = at === 0 ? 4 : 8, number = at === 1 ? text.length : value;
    return Array.from({length: width}, (_, bit) => (number >> (width - 1 - bit)) & 1);
  });
  while (bits.length % 8) bits.push(0);
  const data = [];
  for (let at = 0; at < bits.length; at += 8) data.push(parseInt(bits.slice(at, at + 8).join(""), 2));
  for (let fill = 0xec; data.length < room; fill ^= 0xec ^ 0x11) data.push(fill);
  const length = room / count;
  const blocks = Array.from({length: count}, (_, i) => data.slice(i * length, (i + 1) * length));
  const rests = blocks.map((block) => correction(block, extra));
  const inTurn = (lists) => lists[0].flatMap((_, at) => lists.map((list) => list[at]));
  return [...inTurn(blocks), ...inTurn(rests)];
}

function qr(text) {
  const bytes = [...new TextEncoder().encode(text)];
  const version = sizes.findIndex(([room]) => bytes.length + 2 <= room) + 1;
  if (!version) throw Error("the text is too long");
  const size = 17 + 4 * version, dark = Array.from({length: size}, () => Array(size));

  // Draws one of the squares by which scanners find the code. (x, y) is its centre and `reach` the distance
  // to its edge. It's dark, except for rings at the distances in `light`.
  const target = (x, y, reach, light) => {
    for (let v = Math.max(0, y - reach); v <= Math.min(size - 1, y + reach); ++v) {
      for (let u = Math.max(0, x - reach); u <= Math.min(size - 1, x + reach); ++u)
        dark[v][u] = !light.includes(Math.max(Math.abs(u - x), Math.abs(v - y)));
    }
  };
  for (let i = 0; i < size; ++i) dark[6][i] = dark[i][6] = i % 2 === 0;
  for (const [x, y] of [[3, 3], [size - 4, 3], [3, size - 4]]) target(x, y, 4, [2, 4]);
  if (version > 1) target(size - 7, size - 7, 2, [1]);

  // Draw the format twice: error correction level M and the number of the mask, with their own error
  // correction bits.
  const form = 0x5412;
  for (let i = 0; i < 15; ++i) {
    const bit = Boolean((form >> i) & 1);
    if (i < 8) dark[i < 6 ? i : i + 1][8] = dark[8][size - 1 - i] = bit;
    else dark[8][i === 8 ? 7 : 14 - i] = dark[size - 15 + i][8] = bit;
  }
  dark[size - 8][8] = true;

  // Draw the bytes in pairs of columns from right to left, alternately upwards and downwards. Skip cells that
  // are already drawn.
  const code = encode(bytes, sizes[version - 1]);
  let at = 0;
  for (let right = size - 1, up = true; right > 0; right -= 2, up = !up) {
    if (right === 6) --right;
    for (let step = 0; step < size; ++step) {
      const y = up ? size - 1 - step : step;
      for (const x of [right, right - 1]) {
        if (dark[y][x] !== undefined) continue;
        const bit = (code[at >> 3] >> (7 - (at & 7))) & 1;
        ++at;
        // Apply the mask: invert every second cell, as on a chessboard.
        dark[y][x] = Boolean(bit) !== ((x + y) % 2 === 0);
      }
    }
  }
  const path = dark.flatMap((row, y) => row.map((on, x) => (on ? `M${x} ${y}h1v1h-1z` : ""))).join("");
  return `<svg viewBox="-2 -2 ${size + 4} ${size + 4}" shape-rendering="crispEdges"><path d="${path}"/></svg>`;
}
