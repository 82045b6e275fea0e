import type { DrawnObjects, ReadDrawn } from "@quorvel/pdf/objects/drawnObjects";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isDictValue, isRefValue, type PdfRef, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { StandardDecryptor } from "@quorvel/pdf/security/standard-handler/standardDecryptor";
import { readsTheSame } from "../revisions/revisionValues";

/** Whether the sheets have been drawn from the very objects that are checked ever since a revision that ends there. */
export type IsDrawnAsChecked = (end: number) => Promise<boolean>;

/** A file as the check reads it, and as it is drawn: null where it can't be. */
interface Readings {
  readonly checked: DrawnObjects;
  readonly drawn: DrawnObjects | null;
}

/**
 * The check and the program that draws the sheets read a file each in its own way, and a file can be made so that they find
 * different objects in it. `key` is that of an encrypted file.
 */
export function drawingCheck(bytes: Uint8Array, readDrawn: ReadDrawn, key?: StandardDecryptor): IsDrawnAsChecked {
  const readTwice = async (revision: Uint8Array): Promise<Readings> => ({
    checked: asChecked(revision, key),
    drawn: await readDrawn(revision, key).catch(() => null),
  });
  let whole: Promise<Readings> | undefined;
  return async (end) => {
    if (end >= bytes.length) return true; // nothing stands behind it that could change how it is read
    whole ??= readTwice(bytes);
    const { checked, drawn } = await whole;
    if (!drawn) return false;
    const before = await readTwice(bytes.subarray(0, end));
    return isDrawnAlike(before, { checked, drawn }).catch(() => false); // it nests deeper than anybody can follow
  };
}

/** Every object that is drawn has to be the one that was drawn before, or a change that the check sees just so. */
async function isDrawnAlike(before: Readings, now: Readings & { readonly drawn: DrawnObjects }): Promise<boolean> {
  const isSettled = (drawnBefore: PdfValue | undefined, drawn: PdfValue | undefined, checked: () => PdfPair) => {
    if (before.drawn && isAlike(drawnBefore, drawn)) return true;
    const [checkedBefore, checkedNow] = checked();
    return isAlike(checkedNow, drawn) && (!before.drawn || isAlike(checkedBefore, drawnBefore));
  };
  const pages = [...new Set([0, now.drawn.namedPage, before.drawn?.namedPage ?? 0])];
  const startsOf = async (objects: DrawnObjects) => {
    const { root, encryption, pageCount } = objects;
    const found: (PdfValue | undefined)[] = [root, encryption, pageCount];
    for (const index of pages) found.push(await objects.pageAt(index));
    return found;
  };
  const starts = await startsOf(now.drawn);
  const startsBefore = before.drawn ? await startsOf(before.drawn) : [];
  const checked = [await startsOf(before.checked), await startsOf(now.checked)] as const;
  if (!starts.every((start, i) => isSettled(startsBefore[i], start, () => [checked[0][i], checked[1][i]])))
    return false;

  const seen = new Set<string>();
  const pending = [...starts];
  while (pending.length > 0) {
    const value = pending.pop();
    if (Array.isArray(value)) {
      for (const part of value) pending.push(part);
    } else if (isDictValue(value)) {
      for (const part of value.entries.values()) pending.push(part);
    } else if (isRefValue(value) && !seen.has(`${value.num} ${value.gen}`)) {
      seen.add(`${value.num} ${value.gen}`);
      const drawn = now.drawn.get(value);
      const isSound = isSettled(before.drawn?.get(value), drawn, () => [
        before.checked.get(value),
        now.checked.get(value),
      ]);
      if (!isSound) return false;
      pending.push(drawn);
    }
  }
  return true;
}

/** As it was before, and as it is now. */
type PdfPair = readonly [PdfValue | undefined, PdfValue | undefined];

/** Most programs take a missing object for null. */
function isAlike(a: PdfValue | undefined, b: PdfValue | undefined): boolean {
  if (!readsTheSame(a ?? null, b ?? null)) return false;
  if (!isDictValue(a) || !isDictValue(b) || !a.stream || !b.stream) return true;
  const areEmpty = a.stream.start === a.stream.end && b.stream.start === b.stream.end;
  return areEmpty || (a.stream.start === b.stream.start && a.stream.end === b.stream.end);
}

function asChecked(bytes: Uint8Array, handler: StandardDecryptor | undefined): DrawnObjects {
  const opened = PdfObjects.open(bytes, { handler });
  // The strings of an encrypted file are compared as they are stored.
  const plain = new Set(handler && opened.objectNumbers().map(({ num }) => num));
  const objects = handler ? PdfObjects.open(bytes, { handler, plain }) : opened;
  const root = objects.trailer?.entries.get("Root");
  const pages = objects.dict(root)?.entries.get("Pages");
  return {
    root,
    encryption: objects.trailer?.entries.get("Encrypt"),
    pageCount: objects.number(objects.dict(pages)?.entries.get("Count")),
    namedPage: 0,
    pageAt: async (index) => leafAt(objects, pages, index),
    get: ({ num }) => objects.get(num),
  };
}

/** The object of a page; undefined where it is none of its own. */
function leafAt(objects: PdfObjects, pages: PdfValue | undefined, index: number): PdfRef | undefined {
  const seen = new Set<number>();
  const pending = [pages];
  let passed = 0;
  while (pending.length > 0) {
    const node = pending.pop();
    if (!isRefValue(node) || seen.has(node.num)) continue;
    seen.add(node.num);
    const entries = objects.dict(node)?.entries;
    const kids = objects.array(entries?.get("Kids"));
    if (kids && objects.name(entries?.get("Type")) !== "Page") {
      for (const kid of kids.toReversed()) pending.push(kid);
    } else if (passed++ === index) {
      return node;
    }
  }
  return undefined;
}
