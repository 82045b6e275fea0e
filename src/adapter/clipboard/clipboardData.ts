import { base64ToBytes } from "@quorvel/core/bytes";
import { pictureTypes } from "./pastedPictures";

/** Tells that the last thing copied were markups; they themselves stay in the page. */
export const MARKUPS_TYPE = "application/x-quorvel-markups";

const MAX_LINES = 200;
const MAX_CHARACTERS = 4000;
/** Control characters but for line feeds, marks that turn the direction of a text, and letters without width. */
const UNWANTED =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is taken out
  /[\u0000-\u0009\u000b-\u001f\u007f-\u009f\u202a-\u202e\u2066-\u2069\u200b\u2060\ufeff]/g;

/** The text as a free text takes it; null when there is none. */
export function cleanPastedText(text: unknown): string | null {
  if (typeof text !== "string") return null;
  const plain = text.normalize("NFC").replace(/\r\n?/g, "\n").replace(/\t/g, "    ").replace(UNWANTED, "");
  const lines = plain.split("\n").map((line) => line.trimEnd());
  const first = lines.findIndex((line) => line !== "");
  if (first < 0) return null;
  const last = lines.findLastIndex((line) => line !== "");
  const kept = lines.slice(first, Math.min(last + 1, first + MAX_LINES)).join("\n");
  const characters = [...kept];
  return characters.length > MAX_CHARACTERS ? characters.slice(0, MAX_CHARACTERS).join("").trimEnd() : kept;
}

/** The first picture among copied files, or the one picture that copied web content consists of. */
export function pictureIn(data: DataTransfer): Blob | null {
  const isPicture = ({ type }: { readonly type: string }) => pictureTypes.includes(type);
  const file = [...data.files].find(isPicture);
  if (file) return file;
  const item = [...data.items].find((entry) => entry.kind === "file" && isPicture(entry));
  return item?.getAsFile() ?? pictureInHtml(data.getData("text/html"));
}

const DATA_ADDRESS = /^data:(image\/(?:png|jpeg|gif|webp|bmp));base64,([\w+/=\s]+)$/i;

export function pictureInHtml(html: string): Blob | null {
  if (!html) return null;
  // Nothing of such a document is loaded or run.
  const { body } = new DOMParser().parseFromString(html, "text/html");
  const pictures = body.querySelectorAll("img");
  if (pictures.length !== 1 || body.textContent?.trim()) return null;
  const [, type, base64] = DATA_ADDRESS.exec(pictures[0].getAttribute("src") ?? "") ?? [];
  if (!type) return null;
  try {
    return new Blob([base64ToBytes(base64)], { type: type.toLowerCase() });
  } catch {
    return null;
  }
}
