// XFDF holds the look of an annotation as XML that spells out its PDF objects, in Base64.

import { hexToBytes } from "@noble/hashes/utils.js";
import { base64ToBytes, bytesToBase64 } from "@quorvel/core/bytes";
import {
  type AttributeValue,
  attributeOf,
  childElements,
  makeElement,
  serializeXml,
  textOf,
  type XmlElement,
  xmlOrNull,
} from "@quorvel/core/guardedXml";
import { hexText } from "@quorvel/core/hexText";
import {
  PDFArray,
  PDFBool,
  type PDFContext,
  PDFDict,
  PDFHexString,
  PDFName,
  PDFNull,
  PDFNumber,
  type PDFObject,
  PDFRawStream,
  PDFRef,
  PDFStream,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { MARKUP_SOURCE_LIMITS } from "./reading/keptAppearance";

/**
 * Each array, dictionary or stream inside another takes one level. This is also what ends a look
 * that refers to itself, as no list of visited objects is kept.
 */
const MAX_DEPTH = 24;
/** As they stand in the element, for which a byte of a stream takes some three characters. */
const MOST_CHARACTERS = 4 * MARKUP_SOURCE_LIMITS.streamBytes;
/** They lead out of the look: to its page, and to its place in the text of the file. */
const PASSED_KEYS = new Set(["/Parent", "/P", "/StructParent", "/StructParents", "/OC", "/Length"]);

/** Null for a look that is too large, or refers to itself. */
export function appearanceXml(context: PDFContext, look: PDFRef): string | null {
  // A null from any depth comes up to here, so a look is told whole or not at all.
  const stream = spelled(context, look, "N", MAX_DEPTH);
  const text = stream && serializeXml(makeElement("DICT", [["KEY", "AP"]], [stream]), { declaration: true });
  return text && text.length <= MOST_CHARACTERS ? bytesToBase64(new TextEncoder().encode(text)) : null;
}

/**
 * Spells an object and all it contains by calling itself with one level less. References are
 * followed and replaced by what they point to, so an object that is used twice is written out
 * twice.
 */
function spelled(context: PDFContext, object: PDFObject, key: string | null, depth: number): XmlElement | null {
  if (depth === 0) return null;
  // A reference to nothing becomes a NULL element and doesn't spoil the rest.
  const value = object instanceof PDFRef ? (context.lookup(object) ?? PDFNull) : object;
  const plain = (name: string, text: AttributeValue, more: readonly (readonly [string, AttributeValue])[] = []) =>
    makeElement(name, [["KEY", key], ["VAL", text], ...more]);
  if (value instanceof PDFName) return plain("NAME", value.decodeText());
  // 12 is written as INT and 0.5 as FIXED.
  if (value instanceof PDFNumber) return plain(Number.isInteger(value.asNumber()) ? "INT" : "FIXED", value.asNumber());
  if (value instanceof PDFBool) return plain("BOOL", value.asBoolean() ? "true" : "false");
  if (value instanceof PDFString || value instanceof PDFHexString) {
    // Strings go out as hex because they may hold bytes that XML text can't, such as zero.
    return plain("STRING", hexText(value.asBytes()), [["ENCODING", "HEX"]]);
  }
  if (value instanceof PDFArray) {
    const items = value.asArray().map((item) => spelled(context, item, null, depth - 1));
    return items.every((item) => item !== null) ? makeElement("ARRAY", [["KEY", key]], items) : null;
  }
  const isStream = value instanceof PDFStream;
  if (!isStream && !(value instanceof PDFDict)) return makeElement("NULL", [["KEY", key]]);
  // The name as a string keeps its slash, which is why PASSED_KEYS has slashes, while the KEY
  // attribute gets the decoded name without one.
  const entries = (isStream ? value.dict : value)
    .entries()
    .filter(([name]) => !PASSED_KEYS.has(`${name}`))
    .map(([name, entry]) => spelled(context, entry, name.decodeText(), depth - 1));
  if (!entries.every((entry) => entry !== null)) return null;
  if (!isStream) return makeElement("DICT", [["KEY", key]], entries);
  const data = value.getContents();
  // This limits each stream by itself; appearanceXml limits the whole text afterwards.
  if (data.length > MARKUP_SOURCE_LIMITS.streamBytes) return null;
  // FILTERED says that the data is still in its stored form, which fits the Filter entry that was
  // spelled along with the others.
  const how = [
    ["MODE", "FILTERED"],
    ["ENCODING", "HEX"],
    ["LENGTH", data.length],
  ] as const;
  return makeElement(
    "STREAM",
    [
      ["KEY", key],
      ["DEFINE", ""],
    ],
    [...entries, makeElement("DATA", how, [hexText(data)])],
  );
}

/** The look that an element of XFDF tells, as an object of its own; null for what can't be read. */
export function appearanceFromXml(context: PDFContext, base64: string): PDFRef | null {
  // Base64 has four characters for three bytes, about 1.33 times the size, so 1.5 lets through the
  // longest text that appearanceXml writes in ASCII. The check comes before any decoding.
  if (base64.length > 1.5 * MOST_CHARACTERS) return null;
  try {
    const xml = new TextDecoder().decode(base64ToBytes(base64));
    // What appearanceXml writes fits in easily: 24 levels, the outer DICT and a DATA element make
    // 26, and 48 are allowed.
    const root = xmlOrNull(xml, { keepsLayout: true, maxDepth: 2 * MAX_DEPTH });
    const normal = root && childElements(root).find((element) => attributeOf(element, "KEY") === "N");
    const look = normal?.name === "STREAM" ? objectIn(context, normal) : null;
    return look instanceof PDFRef ? look : null;
  } catch {
    return null; // what is no Base64, or no number where one belongs
  }
}

/**
 * Has no depth count of its own and relies on the maxDepth with which the XML was read. A missing
 * VAL counts as empty text, so a number without one becomes 0.
 */
function objectIn(context: PDFContext, element: XmlElement): PDFObject {
  const value = attributeOf(element, "VAL") ?? "";
  switch (element.name) {
    case "NAME":
      return PDFName.of(value);
    case "INT":
    case "FIXED":
      // Text that is no finite number, such as "abc", becomes 0, since it must not reach the file
      // as NaN.
      return PDFNumber.of(Number.isFinite(Number(value)) ? Number(value) : 0);
    case "BOOL":
      return value === "true" ? PDFBool.True : PDFBool.False;
    case "STRING":
      return PDFHexString.of(
        attributeOf(element, "ENCODING") === "HEX" ? value : hexText(new TextEncoder().encode(value)),
      );
    case "ARRAY":
      return context.obj(childElements(element).map((item) => objectIn(context, item)));
    case "DICT":
      return dictionaryIn(context, element);
    case "STREAM":
      return streamIn(context, element);
    default:
      // An unknown element becomes null, and its neighbours are still read.
      return PDFNull;
  }
}

function dictionaryIn(context: PDFContext, element: XmlElement): PDFDict {
  const dictionary = context.obj({}) as PDFDict;
  for (const entry of childElements(element)) {
    const key = attributeOf(entry, "KEY");
    // DATA holds the bytes of a stream and is read by streamIn. An entry without a key has no
    // place in a dictionary and is passed over.
    if (key && entry.name !== "DATA") dictionary.set(PDFName.of(key), objectIn(context, entry));
  }
  return dictionary;
}

/**
 * Returns a reference because PDF allows streams only as indirect objects. A stream nested in a
 * dictionary or array therefore becomes a reference there too.
 */
function streamIn(context: PDFContext, element: XmlElement): PDFRef {
  const dictionary = dictionaryIn(context, element);
  const data = childElements(element).find(({ name }) => name === "DATA");
  const text = data ? textOf(data) : "";
  const isHex = data !== undefined && attributeOf(data, "ENCODING")?.toUpperCase() === "HEX";
  // Hex may be broken into lines, and hexToBytes throws on white space, so that goes first. It
  // still throws on other bad digits, which appearanceFromXml turns into null.
  const bytes = isHex ? hexToBytes(text.replace(/\s+/g, "")) : latin1Bytes(text);
  // The filters then tell how it was stored, not how it is.
  const isPlain = data !== undefined && attributeOf(data, "MODE")?.toUpperCase() === "RAW";
  // In any other mode both entries stay, because the bytes still need their filters to be read.
  if (isPlain) for (const key of ["Filter", "DecodeParms"]) dictionary.delete(PDFName.of(key));
  return context.register(PDFRawStream.of(dictionary, bytes));
}
