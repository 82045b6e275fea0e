/** The named destinations of a file as a list for people, and its changes. Pages are counted from 0. */
import { type PDFArray, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { loadPdf, MAX_INPUT_BYTES, savePdf } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { hasSignatureObjects, isSignedPdf } from "../../frame/signatures";
import { DestinationLookup, resolveDest } from "../destinations/destination";
import { type DestinationNames, NAME_LIMITS } from "../destinations/destinationNames";
import { type DestinationUse, type DestinationUses, findUses } from "./uses";

export interface DestinationEntry {
  readonly name: string;
  /** Null when it leads nowhere. */
  readonly page: number | null;
  /**
   * Null when the destination leads nowhere or doesn't set this value; the same holds for `top`
   * and `zoom`.
   */
  readonly left: number | null;
  readonly top: number | null;
  readonly zoom: number | null;
  /** Whether it stands only where old files keep their destinations. */
  readonly legacy: boolean;
  /** How many links and how many bookmarks lead to it by its name. */
  readonly uses: number;
  readonly bookmarks: number;
}

/**
 * Changes refer to destinations by name and build on each other: a later one sees the names as the
 * earlier ones left them. For a place, leaving a value out and giving null mean the same.
 */
export type DestinationChange =
  | {
      readonly op: "add";
      readonly name: string;
      readonly page: number;
      readonly left?: number | null;
      readonly top?: number | null;
      readonly zoom?: number | null;
    }
  | { readonly op: "rename"; readonly from: string; readonly to: string }
  | { readonly op: "delete"; readonly name: string };

/**
 * The counts add up over all changes. If a destination with two links is renamed twice,
 * `linksChanged` is 4.
 */
export interface DestinationEdit {
  readonly bytes: Uint8Array;
  readonly added: number;
  readonly renamed: number;
  readonly deleted: number;
  readonly linksChanged: number;
  readonly bookmarksChanged: number;
  /** Links that still lead to a destination that was deleted. */
  readonly linksOrphaned: number;
}

export interface DestinationOptions {
  /** The document's own file name, by which links may lead to it. */
  readonly thisFile?: string;
}

export const MAX_DEST_NAME_CHARS = 255;

const MAX_CHANGES = 1000;
const MAX_PLACE = 10_000_000;

/**
 * Joins two separate readings of the document: the destinations by name and the places that use a
 * name. A destination without uses is listed with zeros, while a used name without a destination
 * isn't listed.
 */
export async function listDestinations(
  bytes: Uint8Array,
  { thisFile = "" }: DestinationOptions = {},
): Promise<DestinationEntry[]> {
  if (bytes.length > MAX_INPUT_BYTES) {
    throw new PagesError("size", "The PDF is too large to read its destinations here.");
  }
  const document = await loadPdf(bytes);
  const lookup = new DestinationLookup(document);
  const { byName } = findUses(document, thisFile);
  const { strings, names } = lookup.names;
  // The set merges a name that stands in both stores into one row. It also means that the sort
  // below never meets two equal names, so its comparison needs no case for them.
  const all = new Set([...strings.current(), ...names.current()].map(({ name }) => name));
  return Array.from(all, (name): DestinationEntry => {
    // The string store wins: only a name missing there counts as legacy, and the flag then tells
    // the lookup which kind of name to resolve.
    const legacy = !strings.get(name);
    const dest = resolveDest(lookup, lookup.names.lookup(name, legacy));
    const uses = byName.get(name) ?? [];
    return {
      name,
      page: dest?.page ?? null,
      left: dest?.left ?? null,
      top: dest?.top ?? null,
      zoom: dest?.zoom ?? null,
      legacy,
      uses: countBy(uses, "link"),
      bookmarks: countBy(uses, "bookmark"),
    };
  }).sort((a, b) => (a.name < b.name ? -1 : 1));
}

function countBy(uses: readonly DestinationUse[], by: DestinationUse["by"]): number {
  return uses.filter((use) => use.by === by).length;
}

/** Does all of the changes, in order, or none. */
export async function editDestinations(
  bytes: Uint8Array,
  changes: readonly DestinationChange[],
  { thisFile = "", allowSigned = false }: DestinationOptions & { readonly allowSigned?: boolean } = {},
): Promise<DestinationEdit> {
  if (bytes.length > MAX_INPUT_BYTES) throw new PagesError("size", "The PDF is too large to change here.");
  if (changes.length > MAX_CHANGES) throw new PagesError("range", "Too many destination changes at once.");
  const document = await loadPdf(bytes);
  // Both the raw bytes and the parsed document are asked, and either one is enough to refuse. The
  // check comes before any change, unless the caller has accepted the loss with `allowSigned`.
  if (!allowSigned && (isSignedPdf(bytes) || hasSignatureObjects(document))) {
    throw new PagesError("signed", "This drawing is signed: changing its destinations invalidates its signatures.");
  }
  const editor = new DestinationEditor(document, thisFile);
  // Each change is checked when its turn comes, against the state after those before it. A refused
  // one throws out of the loop, so nothing is saved, and the caller's bytes were never the thing
  // being changed.
  for (const change of changes) {
    if (change.op === "add") editor.add(change);
    else if (change.op === "rename") editor.rename(change.from, change.to);
    else editor.delete(change.name);
  }
  // The editor changes the name lists in memory, so they have to be written into the document
  // before it is saved.
  editor.names.write();
  return { bytes: await savePdf(document), ...editor.counts };
}

/**
 * Applies changes to one loaded document. It holds the name lists and an index of the uses, both
 * read once at the start, so each method has to keep the two in step for the changes that follow.
 * After a method has thrown, the editor should be given up together with its document.
 */
class DestinationEditor {
  readonly counts = { added: 0, renamed: 0, deleted: 0, linksChanged: 0, bookmarksChanged: 0, linksOrphaned: 0 };
  readonly names: DestinationNames;
  readonly #uses: DestinationUses;
  /**
   * A copy of the map that was found, because renaming moves entries between names. The arrays in
   * it are shared and therefore replaced, not extended.
   */
  readonly #byName: Map<string, readonly DestinationUse[]>;

  constructor(
    private readonly document: PDFDocument,
    thisFile: string,
  ) {
    this.names = new DestinationLookup(document).names;
    this.#uses = findUses(document, thisFile);
    this.#byName = new Map(this.#uses.byName);
    // Whether a name is free or exists can be told only from complete lists, so even a single
    // addition is refused when they were cut short.
    if (!this.names.isWhole) {
      throw new PagesError("size", "The PDF has too many named destinations to change them here.");
    }
  }

  add(change: Extract<DestinationChange, { op: "add" }>): void {
    this.#checkFree(change.name);
    // The page and numbers are checked while the array is built, before anything is registered or
    // counted. New destinations go into the string store, not into the old one.
    this.names.strings.add(change.name, this.document.context.register(this.#list(change)));
    this.counts.added++;
  }

  rename(from: string, to: string): void {
    // Checked here as well as in `#checkFree`, because renaming a destination to its own name
    // returns before that and would otherwise skip the check.
    checkName(to);
    this.#checkExists(from);
    if (from === to) return;
    this.#checkFree(to);
    // Links that weren't looked at would lead nowhere afterwards.
    if (!this.#uses.isWhole)
      throw new PagesError("size", "The PDF has too many links to rename its destinations here.");
    // A name may stand in both stores, perhaps with different values. Each entry is moved within
    // its own store and keeps its value, so a legacy destination stays legacy.
    for (const list of [this.names.strings, this.names.names]) {
      const entry = list.get(from);
      if (!entry) continue;
      list.delete(from);
      list.add(to, entry.value);
    }
    // Every place found is rewritten, also buttons and the opening action, though only links and
    // bookmarks are counted below. `asName` keeps the kind of key: a link with /Dest /old gets
    // /Dest /new and not a string.
    const uses = this.#byName.get(from) ?? [];
    for (const { holder, key, asName } of uses) holder.set(PDFName.of(key), this.names.keyOf(to, asName));
    // Links may have led to the new name already, while nothing was there.
    this.#byName.set(to, [...(this.#byName.get(to) ?? []), ...uses]);
    // Without this, a destination added later under the old name would seem to have these links,
    // and renaming it would take them away from the right one.
    this.#byName.delete(from);
    this.counts.renamed++;
    this.counts.linksChanged += countBy(uses, "link");
    this.counts.bookmarksChanged += countBy(uses, "bookmark");
  }

  /**
   * Leaves the links as they are and only counts them. Their entry in the index stays too, so if
   * the name is added again, a later rename still finds the links that lead to it.
   */
  delete(name: string): void {
    this.#checkExists(name);
    this.names.strings.delete(name);
    this.names.names.delete(name);
    this.counts.deleted++;
    this.counts.linksOrphaned += countBy(this.#byName.get(name) ?? [], "link");
  }

  #exists(name: string): boolean {
    return [this.names.strings, this.names.names].some((list) => list.get(name) !== undefined);
  }

  #checkExists(name: string): void {
    if (!this.#exists(name)) throw new PagesError("not-found", `There is no destination "${name}".`);
  }

  #checkFree(name: string): void {
    checkName(name);
    if (this.#exists(name)) throw new PagesError("range", `The destination "${name}" already exists.`);
  }

  #list({ page, left, top, zoom }: Extract<DestinationChange, { op: "add" }>): PDFArray {
    const { context } = this.document;
    // A negative, fractional or too large index finds no page and is refused. The message counts
    // from 1, so index 2 in a file of two pages is reported as page 3.
    const target = this.document.getPages()[page];
    if (!target) throw new PagesError("range", `The page ${page + 1} is not in this file.`);
    // All three numbers are checked even if the result is a plain "Fit", so a zoom that isn't a
    // number is refused without a position as well.
    const [x, y, scale] = [left, top, zoom].map((value) => placeNumber(value ?? null));
    // A zoom alone isn't enough for a place: without left and top the whole page is shown and the
    // zoom is dropped.
    if (x === null && y === null) return context.obj([target.ref, "Fit"]);
    // In an XYZ destination null tells the viewer to keep its present value. A zoom of 0 or less
    // is written that way.
    return context.obj([target.ref, "XYZ", x, y, scale !== null && scale > 0 ? scale : null]);
  }
}

function placeNumber(value: number | null): number | null {
  if (value === null) return null;
  // Written as a negation so that NaN is caught: every comparison with NaN is false, so
  // `Math.abs(value) > MAX_PLACE` would let it pass.
  if (!(Math.abs(value) <= MAX_PLACE)) {
    throw new PagesError("range", "A destination place must be a finite number.");
  }
  // Keeps three decimals: 7.00049 becomes 7000.49, then 7000, then 7.
  return Math.round(value * 1000) / 1000;
}

function checkName(name: string): void {
  if (name.trim() === "") throw new PagesError("range", "A destination needs a name.");
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what no name may hold.
  if (/[\u0000-\u001f\u007f]/.test(name)) {
    throw new PagesError("range", "A destination name cannot hold control characters.");
  }
  // Two measures, as one character may take several bytes: 200 times "ü" is 200 characters but 400
  // bytes in UTF-8. Either limit leads to the same message.
  if (name.length > MAX_DEST_NAME_CHARS || new TextEncoder().encode(name).length > NAME_LIMITS.keyBytes) {
    throw new PagesError("range", `A destination name can be at most ${MAX_DEST_NAME_CHARS} characters.`);
  }
}
