import { mediaEndingOf } from "@quorvel/editing/pages/files/mediaTypes";

const MAX_CHARACTERS = 100;

/** What no file name may hold, and the marks that make an ending look like another one. */
const FORBIDDEN =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are among them
  /[\\/:*?"<>|\u0000-\u001f\u007f\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

/** A name that is safe to save under, with the ending of the media type. */
export function mediaFileName(name: string, type: string): string {
  const safe = name
    .replace(FORBIDDEN, "_")
    .replace(/^[._\s]+/, "")
    .trim();
  const ending = mediaEndingOf(type);
  if (!ending) return safe.slice(0, MAX_CHARACTERS) || "media";
  const hasEnding = (text: string) => text.toLowerCase().endsWith(`.${ending}`);
  const base = hasEnding(safe) ? safe : safe.replace(/\.[a-z0-9]{1,8}$/i, "");
  const short = base.slice(0, MAX_CHARACTERS) || "media";
  return hasEnding(short) ? short : `${short}.${ending}`;
}
