export function decodeBase64(text: string): Uint8Array<ArrayBuffer> {
  const letters = atob(text);
  // A plain loop: anything else takes the page a tenth of a second for a whole track.
  const bytes = new Uint8Array(letters.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = letters.charCodeAt(at);
  return bytes;
}
