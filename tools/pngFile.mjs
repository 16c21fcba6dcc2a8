import { crc32, deflateSync } from 'node:zlib';

/** @param {number} value */
function bigEndian(value) {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}

/**
 * @param {string} type
 * @param {Uint8Array} data
 */
function chunk(type, data) {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  return Buffer.concat([bigEndian(data.length), body, bigEndian(crc32(body))]);
}

/**
 * A PNG file of pixels in rows from the top: red, green and blue, or these and opacity.
 * @param {number} width
 * @param {number} height
 * @param {Uint8Array} pixels
 */
export function encodePng(width, height, pixels) {
  const bytesPerRow = pixels.length / height;
  const hasOpacity = bytesPerRow === width * 4;
  // Each row begins with one byte that says it is stored as it is.
  const rows = Buffer.alloc((bytesPerRow + 1) * height);
  for (let y = 0; y < height; y += 1)
    rows.set(pixels.subarray(y * bytesPerRow, (y + 1) * bytesPerRow), y * (bytesPerRow + 1) + 1);
  const kind = Buffer.from([8, hasOpacity ? 6 : 2, 0, 0, 0]);
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', Buffer.concat([bigEndian(width), bigEndian(height), kind])),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

/**
 * Red, green and blue of pixels that come as blue, green, red and a fourth byte.
 * @param {Uint8Array} pixels
 */
export function toRedFirst(pixels) {
  const turned = new Uint8Array((pixels.length / 4) * 3);
  for (let from = 0, to = 0; from < pixels.length; from += 4) {
    turned[to++] = /** @type {number} */ (pixels[from + 2]);
    turned[to++] = /** @type {number} */ (pixels[from + 1]);
    turned[to++] = /** @type {number} */ (pixels[from]);
  }
  return turned;
}
