import { parseJson } from "@quorvel/core/parseJson";
import { PDFHexString } from "@quorvel/pdf/library/pdfLibrary";
import { Lexer } from "@quorvel/pdf/objects/syntax/lexer";
import { Parser } from "@quorvel/pdf/objects/syntax/parser";
import { isDictValue, isStringValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { decodeTextString } from "@quorvel/pdf/objects/syntax/text";
import { contentOps } from "../../content/streams/contentOps";
import { contentBytes } from "../../content/streams/streamTokens";
import { type NormalLook, normalLook, type StampMargins, type StampSpec } from "./stampSpec";
import { batesNumber } from "./stampTexts";

/**
 * In the mark around a stamp: what people typed for it, before page numbers took the place of macros. Edits and redactions
 * take the texts of a mark away with what they change in it.
 */
const TYPED_KEY = "QuorvelTyped";
const MAX_CHARACTERS = 20_000;

/** As it was read. Nobody has checked it. */
export type TypedStamp = Readonly<Partial<Record<string, unknown>>>;

/** The entry for the mark around a stamp, `index` being its page's place among the chosen ones. */
export function typedEntry(spec: StampSpec, look: NormalLook, index: number): string {
  const { pages: _, ...typed } = { ...spec, look };
  const own = spec.kind === "Bates" ? { text: batesNumber(spec, index) } : {};
  const text = JSON.stringify({ ...typed, ...own, image: undefined });
  return text.length > MAX_CHARACTERS ? "" : ` /${TYPED_KEY} ${PDFHexString.fromText(text)}`;
}

/** Null for a stamp that was changed by other means than its dialog, or placed before there was this entry. */
export function typedIn(stamp: string): TypedStamp | null {
  const [mark] = contentOps(stamp, 1);
  const bytes = contentBytes(mark?.operands[1] ?? "");
  const work = { left: MAX_CHARACTERS * 8, lossy: false };
  const properties = new Parser(new Lexer(bytes, 0, bytes.length, work)).value();
  const entry = isDictValue(properties) ? properties.entries.get(TYPED_KEY) : undefined;
  const typed = isStringValue(entry) ? parseJson(decodeTextString(entry.bytes)) : null;
  return typeof typed === "object" ? (typed as TypedStamp | null) : null;
}

export const typedText = (value: unknown) => (typeof value === "string" ? value : "");

export const typedNumber = (value: unknown) => (typeof value === "number" ? value : undefined);

export function typedLook(value: unknown): NormalLook {
  const { font, size, colour, opacity } = (value ?? {}) as TypedStamp;
  const [red = 0, green = 0, blue = 0] = Array.isArray(colour) ? colour.map(typedNumber) : [];
  return normalLook({
    font: typedText(font),
    size: typedNumber(size),
    colour: [red, green, blue],
    opacity: typedNumber(opacity),
  });
}

export function typedMargins(value: unknown): StampMargins {
  const { top, bottom, left, right } = (value ?? {}) as TypedStamp;
  const [above, below, before, after] = [top, bottom, left, right].map((margin) => typedNumber(margin) ?? 0);
  return { top: above, bottom: below, left: before, right: after };
}
