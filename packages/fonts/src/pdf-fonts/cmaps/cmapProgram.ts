import { hexText } from "@quorvel/core/hexText";
import { latin1Bytes, latin1Text } from "@quorvel/pdf/objects/syntax/text";

/** The sections of a CMap program: how long its codes are, and what text or CID stands for them. */
const SECTIONS = ["codespacerange", "bfchar", "bfrange", "cidchar", "cidrange"] as const;

type CMapSection = (typeof SECTIONS)[number];

/** The words that begin and end them. */
const SECTION_EDGES: ReadonlyMap<string, CMapSection> = new Map(
  SECTIONS.flatMap((section) => [`begin${section}`, `end${section}`].map((word) => [word, section] as const)),
);

export type CMapValue =
  /** Bytes as pairs of hexadecimal digits. */
  | { readonly kind: "string"; readonly digits: string }
  | { readonly kind: "number"; readonly value: number }
  | { readonly kind: "name"; readonly name: string }
  | { readonly kind: "list"; readonly items: readonly CMapValue[] }
  | { readonly kind: "other" };

export interface CMapEntry {
  readonly section: CMapSection;
  /** One code, or the first and the last of a range. */
  readonly codes: readonly string[];
  /** What it stands for; in a range of codespaces, its last code. */
  readonly value: CMapValue;
}

export interface CMapProgram {
  readonly entries: readonly CMapEntry[];
  /** The CMap that this one continues. */
  readonly uses: string | null;
}

const MAX_TEXT_BYTES = 4_194_304;
/** Of one section. */
const MAX_VALUES = 400_000;

/** A pattern for single tokens: one that spans a whole list takes minutes on texts made to stall it. */
const TOKEN = /%[^\r\n]*|<[\dA-Fa-f\s]*>|\([^()\\]*\)|\/[^\s()<>[\]{}/%]*|[^\s()<>[\]{}/%]+|\S/g;

const OTHER: CMapValue = { kind: "other" };

export function readCMapProgram(bytes: Uint8Array): CMapProgram {
  const entries: CMapEntry[] = [];
  let uses: string | null = null;
  let values: CMapValue[] = [];
  let list: CMapValue[] | null = null;
  for (const token of latin1Text(bytes.subarray(0, MAX_TEXT_BYTES)).match(TOKEN) ?? []) {
    const value = valueOfToken(token);
    const section = value === OTHER ? SECTION_EDGES.get(token) : undefined;
    if (section) {
      if (token.startsWith("end")) addEntries(entries, section, values);
      values = [];
      list = null;
    } else if (token === "usecmap") {
      const last = values.at(-1);
      if (last?.kind === "name") uses = last.name;
    } else if (token === "[") list = [];
    else if (token === "]") {
      if (list) values.push({ kind: "list", items: list });
      list = null;
    } else if (token[0] !== "%") {
      const into = list ?? values;
      if (into.length < MAX_VALUES) into.push(value);
    }
  }
  return { entries, uses };
}

function valueOfToken(token: string): CMapValue {
  const isLong = token.length > 1;
  if (token[0] === "<" && isLong) return { kind: "string", digits: bytePairs(token.slice(1, -1)) };
  if (token[0] === "(" && isLong) return { kind: "string", digits: hexText(latin1Bytes(token.slice(1, -1))) };
  if (token[0] === "/") return { kind: "name", name: token.slice(1) };
  return /^\d+$/.test(token) ? { kind: "number", value: Number(token) } : OTHER;
}

/** The digits of whole bytes. */
function bytePairs(hex: string): string {
  const digits = hex.replace(/\s+/g, "");
  return digits.length % 2 === 0 ? digits : `${digits}0`;
}

/** What makes no entry is passed over. */
function addEntries(entries: CMapEntry[], section: CMapSection, values: readonly CMapValue[]): void {
  const length = section === "bfrange" || section === "cidrange" ? 2 : 1;
  let codes: string[] = [];
  for (const value of values) {
    if (codes.length === length) {
      entries.push({ section, codes, value });
      codes = [];
    } else if (value.kind === "string") codes.push(value.digits);
    else codes = [];
  }
}

/** 0 for no digits; never so large that counting on from it would stand still. */
export function hexNumber(digits: string): number {
  return Math.min(Number.parseInt(digits || "0", 16), Number.MAX_SAFE_INTEGER);
}
