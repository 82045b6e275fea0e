/*
 * Answers two questions from a file's form: which fields it calculates, and whether it holds a
 * signature. Both start at the trailer's Root, resolve AcroForm through an ObjectLookup made for
 * that one call, and turn anything thrown into an empty list or null. Names are put together by
 * climbing from a field through Parent, while the search for signatures goes down through Kids and
 * hands the field type along. Bounds on depth and number keep damaged or looping trees from
 * running on.
 */
import {
  isDictValue,
  isNameValue,
  isRefValue,
  isStringValue,
  type PdfDict,
  type PdfValue,
} from "../../objects/syntax/pdfValue";
import { decodeTextString } from "../../objects/syntax/text";
import { ObjectLookup } from "./lookup";
import type { RangedReaderState } from "./rangedReaderState";
import { prefetchReferences } from "./spans";

const MAX_CALCULATED_FIELDS = 1024;
const MAX_PARENTS = 16;
const MAX_NAME_CHARACTERS = 256;
const MAX_FIELD_DEPTH = 32;
const MAX_FIELDS = 20_000;
/** The bit of SigFlags that says that the file holds a signature. */
const SIGNATURES_EXIST = 1;

/** The full names of the fields that the form calculates, in its order. */
export async function fetchCalculationOrder(state: RangedReaderState): Promise<string[]> {
  const lookup = new ObjectLookup(state);
  const names = new Set<string>();
  try {
    const catalog = await lookup.resolve(state.trailer?.entries.get("Root"));
    const form = isDictValue(catalog) ? await lookup.resolve(catalog.entries.get("AcroForm")) : undefined;
    const order = isDictValue(form) ? await lookup.resolve(form.entries.get("CO")) : undefined;
    const fields = Array.isArray(order) ? order.filter(isRefValue).slice(0, MAX_CALCULATED_FIELDS) : [];
    // Reads the fields together where possible, so that the loop below mostly finds them fetched
    // already.
    await prefetchReferences(state, fields, state.limits.maxBytesPerWidget);
    for (const field of fields) {
      const name = await fullName(lookup, field);
      // The set drops a repeated field but keeps its first place in the order.
      if (name !== "") names.add(name);
    }
    return [...names];
  } catch {
    return [];
  }
}

async function fullName(lookup: ObjectLookup, field: PdfValue): Promise<string> {
  const names: string[] = [];
  let node = await lookup.resolve(field);
  // Looks at the field and at most 16 ancestors, which also ends a loop of Parent references. A
  // node without T adds no part: "total" below "form" gives "form.total".
  for (let level = 0; level <= MAX_PARENTS && isDictValue(node); level++) {
    const name = await lookup.resolve(node.entries.get("T"));
    if (isStringValue(name)) names.unshift(decodeTextString(name.bytes).slice(0, MAX_NAME_CHARACTERS));
    node = await lookup.resolve(node.entries.get("Parent"));
  }
  return names.join(".");
}

/** Whether the file holds a signature; null when that can't be told from its form. */
export async function signedByForm(state: RangedReaderState): Promise<boolean | null> {
  const lookup = new ObjectLookup(state);
  try {
    const isSigned = await isFormSigned(state, lookup);
    // A "no" holds only when each object that was asked for could be read; a "yes" needs no such
    // proof.
    return isSigned === false && lookup.hasFailed ? null : isSigned;
  } catch {
    return null;
  }
}

async function isFormSigned(state: RangedReaderState, lookup: ObjectLookup): Promise<boolean | null> {
  const catalog = await lookup.resolve(state.trailer?.entries.get("Root"));
  if (!isDictValue(catalog)) return null;
  // The value isn't resolved, so a reference counts as present even when its object can't be read.
  if (isPresent(catalog.entries.get("Perms"))) return true;
  const form = (await lookup.resolve(catalog.entries.get("AcroForm"))) ?? null;
  if (form === null) return false;
  if (!isDictValue(form)) return null;
  const flags = await lookup.resolve(form.entries.get("SigFlags"));
  if (typeof flags === "number" && flags & SIGNATURES_EXIST) return true;
  const fields = (await lookup.resolve(form.entries.get("Fields"))) ?? null;
  if (fields === null) return false;
  return Array.isArray(fields) ? new FieldWalk(state, lookup).holdsSignature(fields) : null;
}

class FieldWalk {
  readonly #state: RangedReaderState;
  readonly #lookup: ObjectLookup;
  #count = 0;

  constructor(state: RangedReaderState, lookup: ObjectLookup) {
    this.#state = state;
    this.#lookup = lookup;
  }

  /** Null when the fields nest too deep or are too many to be looked at. */
  async holdsSignature(fields: readonly PdfValue[], inherited: PdfValue = null, depth = 0): Promise<boolean | null> {
    if (depth > MAX_FIELD_DEPTH) return null;
    await prefetchReferences(this.#state, fields.slice(0, MAX_FIELDS), this.#state.limits.maxBytesPerWidget);
    for (const value of fields) {
      // Below the top level, a number already looked up is passed over, which ends loops in Kids.
      if (depth > 0 && isRefValue(value) && this.#lookup.has(value.num)) continue;
      // The count runs over the whole walk, not over one list of Kids.
      if (++this.#count > MAX_FIELDS) return null;
      const field = await this.#lookup.resolve(value);
      const isSigned = isDictValue(field) ? await this.#isSigned(field, inherited, depth) : false;
      // Null ends the walk as well as true: fields behind it aren't looked at.
      if (isSigned !== false) return isSigned;
    }
    return false;
  }

  async #isSigned({ entries }: PdfDict, inherited: PdfValue, depth: number): Promise<boolean | null> {
    // A field without FT takes its parent's, so a signed kid may carry nothing but V.
    const kind = (await this.#lookup.resolve(entries.get("FT"))) ?? inherited;
    if (isNameValue(kind) && kind.name === "Sig" && isPresent(entries.get("V"))) return true;
    const kids = await this.#lookup.resolve(entries.get("Kids"));
    return Array.isArray(kids) ? this.holdsSignature(kids, kind, depth + 1) : false;
  }
}

function isPresent(value: PdfValue | undefined): boolean {
  return value !== undefined && value !== null;
}
