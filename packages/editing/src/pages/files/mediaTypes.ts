const TYPES_BY_ENDING: ReadonlyMap<string, string> = new Map([
  ["mp4", "video/mp4"],
  ["m4v", "video/mp4"],
  ["webm", "video/webm"],
  ["ogv", "video/ogg"],
  ["ogg", "video/ogg"],
  ["mov", "video/quicktime"],
  ["mp3", "audio/mpeg"],
  ["wav", "audio/wav"],
  ["u3d", "model/u3d"],
  ["prc", "model/prc"],
  ["swf", "application/x-shockwave-flash"],
]);

/** The media type that the first bytes of a file tell, else its name. */
export function mediaTypeOf(bytes: Uint8Array, name: string): string {
  const start = String.fromCharCode(...bytes.subarray(0, 10));
  if (start.startsWith("\x1a\x45\xdf\xa3")) return "video/webm";
  if (start.startsWith("ftyp", 4)) return start.startsWith("qt", 8) ? "video/quicktime" : "video/mp4";
  if (start.startsWith("OggS")) return "video/ogg";
  if (start.startsWith("U3D")) return "model/u3d";
  if (start.startsWith("PRC")) return "model/prc";
  const [, ending] = /\.([a-z0-9]+)$/i.exec(name) ?? [];
  return TYPES_BY_ENDING.get((ending ?? "").toLowerCase()) ?? "application/octet-stream";
}

/** The usual ending of a file of this media type. */
export function mediaEndingOf(type: string): string | undefined {
  return [...TYPES_BY_ENDING].find(([, known]) => known === type)?.[0];
}
