import { sameBytes } from "@quorvel/core/bytes";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isDictValue, isStringValue, type PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { partOf, readAllObjects, type TellShare } from "../revisions/revisionValues";
import { scanSignatureObjects, signedEnd } from "../revisions/scanSignatures";
import type { SignatureEntry, SignatureScan, SignedRanges } from "../revisions/signaturesAndChanges";

/**
 * A file can be read in two ways: by its cross-reference data, or by the objects that stand in it, as viewers do that rebuild a
 * damaged file. Where the two see different signatures, two people could see different documents under one signature.
 */
export interface ReadEntry extends SignatureEntry {
  readonly readersDisagree?: true;
  /** Nothing ties its texts to the signature, since the file stays encrypted. */
  readonly textUnbound?: true;
}

export interface ReadSignatures extends Pick<SignatureScan, "unsigned"> {
  readonly signatures: readonly ReadEntry[];
}

/** An entry that says what is signed. */
type SignedEntry = ReadEntry & { readonly byteRange: SignedRanges; readonly contents: Uint8Array };

const TEXTS = { m: "M", name: "Name", reason: "Reason", location: "Location", contactInfo: "ContactInfo" } as const;
type SignatureTexts = Pick<SignatureEntry, keyof typeof TEXTS>;
const TEXT_KEYS = Object.keys(TEXTS) as (keyof typeof TEXTS)[];

/** What an entry tells in place of texts that can't be relied on. */
const BLANK_TEXTS = { field: "", m: null, name: null, reason: null, location: null, contactInfo: null, lock: null };

/** The entry without what only one reader sees. */
export const disagreeing = (entry: ReadEntry): ReadEntry => ({ ...entry, ...BLANK_TEXTS, readersDisagree: true });
const unbound = (entry: ReadEntry): ReadEntry => ({ ...entry, ...BLANK_TEXTS, textUnbound: true });

function isSigned(entry: ReadEntry): entry is SignedEntry {
  return entry.byteRange !== null && entry.contents !== null;
}

function isSameSignature(a: SignedEntry, b: SignedEntry): boolean {
  return a.byteRange.every((number, index) => number === b.byteRange[index]) && sameBytes(a.contents, b.contents);
}

function haveSameTexts(a: SignatureTexts, b: SignatureTexts): boolean {
  return TEXT_KEYS.every((key) => a[key] === b[key]);
}

/** Reads the signatures of a plain file, or of one that stays encrypted. `objects` reads it by its cross-reference data. */
export async function readSignatures(
  bytes: Uint8Array,
  objects: PdfObjects,
  plain?: Uint8Array,
  tell?: TellShare,
): Promise<ReadSignatures> {
  const areTextsReadable = !objects.encrypted || objects.decrypted;
  const scan = await readTwoWays(bytes, objects, { compareTexts: areTextsReadable, tell });
  return plain ? agreeWithPlainCopy(scan, plain) : bindTexts(scan, objects, areTextsReadable);
}

/** Reads the signatures of an encrypted file from its plain copy. */
export async function readUnlockedSignatures(
  plain: Uint8Array,
  objects: PdfObjects,
  signedFile: Uint8Array,
  tell?: TellShare,
): Promise<ReadSignatures> {
  const { signatures, unsigned } = await readTwoWays(plain, objects, { compareTexts: true, signedFile, tell });
  const bind = (entry: ReadEntry) => {
    if (entry.readersDisagree) return entry;
    const texts = isSigned(entry) ? signatureTexts(objects, entry) : null;
    if (!texts) return unbound(entry);
    return haveSameTexts(entry, texts) ? entry : disagreeing(entry);
  };
  return { signatures: signatures.map(bind), unsigned };
}

interface ReadingOptions {
  readonly compareTexts: boolean;
  /** Where the signed bytes stand, if not in the file that is read. */
  readonly signedFile?: Uint8Array;
  readonly tell?: TellShare;
}

async function readTwoWays(
  bytes: Uint8Array,
  objects: PdfObjects,
  { compareTexts, signedFile, tell }: ReadingOptions,
): Promise<ReadSignatures> {
  await readAllObjects(objects, partOf(tell, 0, 0.5));
  const first = scanSignatureObjects(objects, bytes, signedFile);
  const repaired = PdfObjects.open(bytes, { repair: true });
  await readAllObjects(repaired, partOf(tell, 0.5, 1));
  const second = scanSignatureObjects(repaired, bytes, signedFile);
  return { signatures: agreeReadings(first.signatures, second.signatures, compareTexts), unsigned: first.unsigned };
}

/** The entries of both readings, marked where only one of them sees a signature or where they differ about it. */
function agreeReadings(
  first: readonly SignatureEntry[],
  second: readonly SignatureEntry[],
  compareTexts: boolean,
): ReadEntry[] {
  const others = second.filter(isSigned);
  const agreed = first.map((entry) => {
    if (!isSigned(entry)) return entry;
    const isSeen = others.some(
      (other) =>
        other.sigObject === entry.sigObject &&
        isSameSignature(other, entry) &&
        (!compareTexts || haveSameTexts(other, entry)),
    );
    return isSeen ? entry : disagreeing(entry);
  });
  const known = new Set(first.map(({ sigObject }) => sigObject));
  const added = others.filter(({ sigObject }) => !known.has(sigObject)).map(disagreeing);
  return [...agreed, ...added].sort((a, b) => signedEnd(a) - signedEnd(b));
}

function bindTexts(
  { signatures, unsigned }: ReadSignatures,
  objects: PdfObjects,
  areTextsReadable: boolean,
): ReadSignatures {
  const bind = (entry: ReadEntry) => {
    if (!isSigned(entry) || entry.readersDisagree) return entry;
    if (!areTextsReadable) return unbound(entry);
    const texts = signatureTexts(objects, entry);
    return texts && haveSameTexts(entry, texts) ? entry : disagreeing(entry);
  };
  return { signatures: signatures.map(bind), unsigned };
}

async function agreeWithPlainCopy({ signatures }: ReadSignatures, plain: Uint8Array): Promise<ReadSignatures> {
  const objects = PdfObjects.open(plain);
  const copy = await readTwoWays(plain, objects, { compareTexts: true });
  const agree = (entry: ReadEntry) => {
    if (!isSigned(entry) || entry.readersDisagree) return entry;
    const other = copy.signatures.find(({ sigObject }) => sigObject === entry.sigObject);
    const texts = signatureTexts(objects, entry);
    if (!other || !texts) return unbound(entry);
    if (other.readersDisagree || !haveSameTexts(other, texts)) return disagreeing(entry);
    return { ...entry, ...texts, field: other.field, lock: other.lock };
  };
  return { signatures: signatures.map(agree), unsigned: copy.unsigned };
}

/** The texts of the dictionary that holds the very signature of the entry; null when it isn't where it should be. */
function signatureTexts(objects: PdfObjects, entry: SignedEntry): SignatureTexts | null {
  const dict = entry.sigObject === null ? undefined : objects.get(entry.sigObject);
  if (!isDictValue(dict) || dict.stream || !holdsSignature(objects, dict, entry)) return null;
  const texts = TEXT_KEYS.map((key) => [key, objects.text(dict.entries.get(TEXTS[key]))]);
  return Object.fromEntries(texts) as SignatureTexts;
}

function holdsSignature(objects: PdfObjects, { entries }: PdfDict, { byteRange, contents }: SignedEntry): boolean {
  const range = objects.array(entries.get("ByteRange"));
  const stored = objects.resolve(entries.get("Contents"));
  return (
    range?.length === byteRange.length &&
    byteRange.every((number, index) => objects.number(range[index]) === number) &&
    isStringValue(stored) &&
    sameBytes(stored.bytes, contents)
  );
}
