import { keptFileId } from "@app/drawings/drafts/draftKeys";
import { base64ToBytes, bytesToBase64 } from "@quorvel/core/bytes";

/**
 * The markups of a file lie beside it, as a text of their own. When the pages of the file change, both have to change, and
 * the application can be cut off between the two. So the text first gets the one to come at its end, in a comment, with the
 * contents that it belongs to. Whoever reads the text takes the one that fits.
 */

const START = "<!--next ";
const END = "-->";

/** `contents` are those that `next` belongs to. */
export function withNextText(text: string | null, next: string, contents: Uint8Array): string {
  return `${text ?? ""}${START}${keptFileId(contents)} ${bytesToBase64(new TextEncoder().encode(next))}${END}`;
}

/** Whether the text belongs to the contents, whatever they are: nothing was cut off. */
export function isSettled(stored: string): boolean {
  return textFor(stored, null) === stored;
}

/** The text that belongs to the contents; null when there is none. */
export function textFor(stored: string, contents: Uint8Array | null): string | null {
  const start = stored.endsWith(END) ? stored.lastIndexOf(START) : -1;
  if (start < 0) return stored;
  const [id, next = ""] = stored.slice(start + START.length, -END.length).split(" ");
  if (contents && keptFileId(contents) === id) return new TextDecoder().decode(base64ToBytes(next));
  return stored.slice(0, start) || null;
}
