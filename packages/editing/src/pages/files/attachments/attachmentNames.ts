import { baseName } from "../../navigation/named-destinations/fileNames";

const FALLBACK = "attachment";

/** Control characters, and those that steer the direction of text or can't be seen. */
const UNSEEN = /[\p{Cc}\u200b-\u200f\u202a-\u202e\u2066-\u2069\ufeff]/gu;

/** The last part of a path, or "attachment". */
export function attachmentName(path: string): string {
  return path.trim().split(/[/\\]/).at(-1) || FALLBACK;
}

/** A name that shows as what it is, of at most so many characters. */
export function cleanAttachmentName(path: string, maxCharacters: number): string {
  const name = baseName(path.trim()).normalize("NFC").replace(UNSEEN, "").trim();
  return [...name].slice(0, maxCharacters).join("") || FALLBACK;
}

/** The name with " (2)", " (3)" and so on before its extension, if it is taken. */
export function freeName(name: string, isTaken: (name: string) => boolean): string {
  const dot = name.lastIndexOf(".");
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
  let free = name;
  for (let number = 2; isTaken(free); number++) free = `${stem} (${number})${extension}`;
  return free;
}
