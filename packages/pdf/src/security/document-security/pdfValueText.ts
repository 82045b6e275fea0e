import type { PdfDict, PdfValue } from "../../objects/syntax/pdfValue";

const HEX_PAIRS = Array.from({ length: 256 }, (_, byte) => byte.toString(16).toUpperCase().padStart(2, "0"));

/** A name without a character that needs escaping. */
const PLAIN_NAME = /^[!"$&'*-.0-;=?-Z\\^-z|~]*$/;

/** An unfilled signature's byte range, wide enough for the figures that signing puts in their places. */
const EMPTY_BYTE_RANGE = "[0 0000000000 0000000000 0000000000]";

/** A value in PDF syntax, in ASCII only. Strings are hexadecimal, so that no text in them can pass for syntax. */
export function pdfValueText(value: PdfValue): string {
  if (value === null || typeof value === "boolean") return String(value);
  if (typeof value === "number") return numberText(value);
  if (Array.isArray(value)) return listText(value);
  switch (value.kind) {
    case "name":
      return nameText(value.name, value.raw);
    case "string":
      return `<${hexText(value.bytes)}>`;
    case "ref":
      return `${value.num} ${value.gen} R`;
    case "dict":
      return dictText(value);
  }
}

function listText(values: readonly PdfValue[]): string {
  if (values.length === 4 && values.every((value) => value === 0)) return EMPTY_BYTE_RANGE;
  return `[${values.map(pdfValueText).join(" ")}]`;
}

function dictText({ entries, utf8Keys }: PdfDict): string {
  const texts = Array.from(entries, ([key, value]) => {
    const raw = utf8Keys?.has(key) ? new TextEncoder().encode(key) : undefined;
    return `${nameText(key, raw)} ${pdfValueText(value)}`;
  });
  return `<< ${texts.join(" ")} >>`;
}

function hexText(bytes: Uint8Array): string {
  let text = "";
  for (const byte of bytes) text += HEX_PAIRS[byte]!;
  return text;
}

function numberText(value: number): string {
  if (!Number.isFinite(value)) return "0";
  const shortest = String(value);
  if (!shortest.includes("e")) return shortest;
  if (Number.isInteger(value)) return BigInt(value).toString();
  return value.toFixed(20).replace(/\.?0+$/, "");
}

/** A name that was not read from a file has no bytes of its own: Latin-1 where it suffices, else UTF-8. */
function nameText(name: string, raw?: Uint8Array): string {
  if (!raw && PLAIN_NAME.test(name)) return `/${name}`;
  const bytes = raw ?? nameBytes(name);
  let text = "/";
  for (const byte of bytes) {
    const character = String.fromCharCode(byte);
    text += byte < 0x21 || byte > 0x7e || "()<>[]{}/%#".includes(character) ? `#${HEX_PAIRS[byte]}` : character;
  }
  return text;
}

function nameBytes(name: string): Uint8Array {
  const units = Array.from({ length: name.length }, (_, i) => name.charCodeAt(i));
  return units.every((unit) => unit < 256) ? Uint8Array.from(units) : new TextEncoder().encode(name);
}
