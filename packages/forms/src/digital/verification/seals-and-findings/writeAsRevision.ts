import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { loadPdfAsIs, type PDFDocument, PDFNull, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { isRefValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { appendObjects, reserveNumbers } from "../../update/objectsUpdate";
import { changesAfter, compareRevisions } from "../revisions/compare";
import { ratePermission } from "../revisions/rating";
import { generationsOf, openRevision, reachableObjects, sameValue } from "../revisions/revisionValues";
import { scanPdfSignatures, validByteRange } from "../revisions/scanSignatures";
import type {
  PermissionStatus,
  RevisionChanges,
  RevisionObjects,
  SignatureEntry,
} from "../revisions/signaturesAndChanges";
import { leavesSealsAlone } from "./checkSeals";

/** What a signature says of the revision that was written after it. */
export interface SignatureStatus {
  readonly field: string;
  readonly status: PermissionStatus;
  /** A seal in the field would no longer hold, though the signature allows the changes. */
  readonly breaksSeal?: true;
}

export interface RevisionResult {
  /** The signed file followed by the update; the signed file itself when nothing differs. */
  readonly bytes: Uint8Array;
  /** How many objects the update holds. */
  readonly objects: number;
  readonly signatures: readonly SignatureStatus[];
}

/** How the revisions of an encrypted drawing are read. */
export interface EncryptedRevisions {
  /** The file as it was opened. */
  readonly original: Uint8Array;
  /** Takes a whole file or its beginning; null when it can't be decrypted. */
  readonly unlock: (bytes: Uint8Array) => Uint8Array | null | Promise<Uint8Array | null>;
  /** How many signed revisions are decrypted at most. */
  readonly maxRevisions?: number;
}

const MAX_ENCRYPTED_REVISIONS = 16;

/**
 * Writes an edited copy of a signed file as an update of that file, so that every signature still covers its bytes, and
 * tells what each one says of the changes. Of an encrypted drawing, `original` and `edited` are plain copies.
 */
export async function writeAsRevision(
  original: Uint8Array,
  edited: Uint8Array,
  options: { readonly encrypted?: EncryptedRevisions } = {},
): Promise<RevisionResult> {
  const signed = openRevision(original);
  const copy = openRevision(edited);
  if ((signed.objects.trailer?.entries.get("Encrypt") ?? null) !== null) {
    throw new Error("An encrypted PDF cannot take an update here");
  }
  if (!haveSameRoot(signed, copy)) throw new Error("The edited copy is not a revision of this PDF");

  const differing = new ObjectDifferences(copy);
  const changed = await differing.from(signed);
  // What the reader left out would be lost.
  if (!copy.objects.complete || !signed.objects.complete) throw new Error("The edited copy could not be read whole");
  if (changed.length === 0) return { bytes: original, objects: 0, signatures: await rate(signed, signed, options) };

  const document = await loadPdfAsIs(edited);
  reserveNumbers(document, original);
  let written = changed;
  let now = await writeObjects(original, copy, document, written);
  // A new object can have taken the number of one that held others, which have to be written then too.
  const holdsOthers = changed.some(({ objectNumber }) => isObjectStream(signed, objectNumber));
  const lost = await differing.from(now, holdsOthers ? undefined : changed);
  if (lost.length > 0) {
    written = [...new Map([...changed, ...lost].map((reference) => [reference.objectNumber, reference])).values()];
    now = await writeObjects(original, copy, document, written);
    if ((await differing.from(now)).length > 0) throw new Error("The edited copy could not be written as an update");
  }
  return { bytes: now.bytes, objects: written.length, signatures: await rate(now, signed, options) };
}

function isObjectStream({ objects }: RevisionObjects, num: number): boolean {
  return objects.name(objects.dict(objects.get(num))?.entries.get("Type")) === "ObjStm";
}

function haveSameRoot(a: RevisionObjects, b: RevisionObjects): boolean {
  const [first, second] = [a, b].map(({ objects }) => objects.trailer?.entries.get("Root"));
  return isRefValue(first) && isRefValue(second) && first.num === second.num && first.gen === second.gen;
}

/** Finds the objects of an edited copy that another file lacks or holds with another value. */
class ObjectDifferences {
  readonly #reached: ReadonlySet<number>;
  readonly #generations: ReadonlyMap<number, number>;

  constructor(private readonly copy: RevisionObjects) {
    this.#reached = reachableObjects(copy);
    this.#generations = generationsOf(copy);
  }

  /** Looks at all objects of the copy, or only at some. */
  async from(file: RevisionObjects, only?: readonly PDFRef[]): Promise<PDFRef[]> {
    const pause = pauseEvery(25);
    const generations = generationsOf(file);
    const differing: PDFRef[] = [];
    for (const num of only?.map(({ objectNumber }) => objectNumber) ?? this.#reached) {
      await pause();
      const generation = this.#generations.get(num);
      const value = this.copy.objects.get(num) ?? null;
      const other = file.objects.get(num) ?? null;
      const isMissing = generation !== undefined && generations.get(num) !== generation;
      if (isMissing || !sameValue(value, this.copy, other, file))
        differing.push(PDFRef.of(num, generation ?? generations.get(num)));
    }
    return differing;
  }
}

async function writeObjects(
  original: Uint8Array,
  copy: RevisionObjects,
  document: PDFDocument,
  references: readonly PDFRef[],
): Promise<RevisionObjects> {
  for (const reference of references) {
    if (document.context.lookup(reference)) continue;
    if (copy.objects.get(reference.objectNumber) !== undefined)
      throw new Error("The edited copy could not be read whole");
    // Something still refers to what the editor removed. It must not find the signed file's object again.
    document.context.assign(reference, PDFNull);
  }
  return openRevision(await appendObjects(original, document, references));
}

async function rate(
  now: RevisionObjects,
  signed: RevisionObjects,
  { encrypted }: { readonly encrypted?: EncryptedRevisions },
): Promise<SignatureStatus[]> {
  const { signatures } = await scanPdfSignatures(now.bytes, encrypted?.original);
  const statuses: SignatureStatus[] = [];
  for (const [index, signature] of signatures.entries()) {
    const isTooMany = encrypted && index >= (encrypted.maxRevisions ?? MAX_ENCRYPTED_REVISIONS);
    const changes = isTooMany ? null : await changesSince(signature, now, signed, encrypted);
    statuses.push(statusOf(signature, changes));
  }
  return statuses;
}

/** Whatever can't be compared may break the signature, so it counts as if it did. */
function statusOf({ docMdp, lock, field }: SignatureEntry, changes: RevisionChanges | null): SignatureStatus {
  if (!changes) return { field, status: "disallowed" };
  const { status } = ratePermission(changes, docMdp, lock, field);
  const breaksSeal = status === "allowed" && !changes.changes.every(leavesSealsAlone);
  return { field, status, ...(breaksSeal && { breaksSeal }) };
}

/** Null for what can't be compared. */
async function changesSince(
  { byteRange }: SignatureEntry,
  now: RevisionObjects,
  signed: RevisionObjects,
  encrypted: EncryptedRevisions | undefined,
): Promise<RevisionChanges | null> {
  const signedFile = encrypted?.original ?? signed.bytes;
  if (!validByteRange(byteRange, signedFile.length)) return null;
  const end = byteRange[2] + byteRange[3];
  try {
    if (encrypted) {
      const plain = await encrypted.unlock(signedFile.subarray(0, end));
      return plain && compareRevisions(openRevision(plain), now);
    }
    // Mostly the last signature covers the signed file whole, which is open already.
    const isOpen = end === signed.bytes.length && now !== signed;
    return isOpen ? compareRevisions(signed, now) : await changesAfter(now.bytes, end, now);
  } catch {
    return null;
  }
}
