import { sameBytes } from "@quorvel/core/bytes";
import type { ReadDrawn } from "@quorvel/pdf/objects/drawnObjects";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { decryptWithHandler } from "@quorvel/pdf/security/document-security/unlocking";
import { readCertificates } from "../../certificates/readCertificates";
import { readCrls } from "../../revocation/crl";
import { readOcspResponses } from "../../revocation/ocspMessages";
import { type DssContents, readDss } from "../../validation-data/readDss";
import { partOf } from "../revisions/revisionValues";
import { validationFor } from "../signerAttributes";
import { checkSignature, type SignatureData } from "./checkSignature";
import { drawingCheck, type IsDrawnAsChecked } from "./drawingCheck";
import type { ReadValidation } from "./pathRevocation";
import { type ReadSignatures, readSignatures, readUnlockedSignatures } from "./readings";
import type { SignatureCheck, SignatureCheckOptions, SignatureChecks } from "./signatureCheck";

/** The share that finding the signatures has in the work. */
const READING = 0.5;

/** Checks every signature of a file as it was opened, encrypted or not. A bad signature is an answer, never an error. */
export async function checkSignatures(bytes: Uint8Array, options: SignatureCheckOptions): Promise<SignatureChecks> {
  const { read, store, context } = await openFile(bytes, options);
  const signatures: SignatureCheck[] = [];
  const shareAt = (index: number) => READING + ((1 - READING) * index) / read.signatures.length;
  for (const [index, entry] of read.signatures.entries()) {
    const isShared = read.signatures.some((other) => other !== entry && other.sigObject === entry.sigObject);
    const tell = partOf(options.onProgress, shareAt(index), shareAt(index + 1));
    tell(0);
    const data = { ...context, isShared, tell, ...(await readValidation(store, entry.contents)) };
    signatures.push(await checkSignature(bytes, entry, index, options, data));
  }
  return { signatures, unsigned: read.unsigned };
}

interface OpenedFile {
  readonly read: ReadSignatures;
  readonly store: DssContents;
  readonly context: Pick<SignatureData, "full" | "unlocked" | "isDrawnAsChecked">;
}

async function openFile(bytes: Uint8Array, options: SignatureCheckOptions): Promise<OpenedFile> {
  const { lock, plain, shown, onProgress, readDrawn } = options;
  const tell = partOf(onProgress, 0, READING);
  const copy = lock && decryptWithHandler(bytes, lock);
  if (copy) {
    const objects = PdfObjects.open(copy);
    const read = await readUnlockedSignatures(copy, objects, bytes, tell);
    const unlocked = { lock, now: { objects, bytes: copy }, revisions: new Map() };
    const isDrawnAsChecked = drawingCheck(bytes, readDrawn, lock.parts.handler);
    return { read, store: readDss(objects), context: { full: null, unlocked, isDrawnAsChecked } };
  }
  const objects = PdfObjects.open(bytes);
  const read = await readSignatures(bytes, objects, plain, tell);
  const context = { full: { objects, bytes }, isDrawnAsChecked: checkOfStates(bytes, shown, readDrawn) };
  return { read, store: readDss(objects), context };
}

/** After a save the sheets are still drawn from the state before it, so that one has to be read alike, too. */
function checkOfStates(bytes: Uint8Array, shown: Uint8Array | undefined, readDrawn: ReadDrawn): IsDrawnAsChecked {
  const isDrawn = drawingCheck(bytes, readDrawn);
  if (!shown) return isDrawn;
  const isShown = drawingCheck(shown, readDrawn);
  return async (end) => {
    const isContinued = sameBytes(shown.subarray(0, end), bytes.subarray(0, end));
    return (await isDrawn(end)) && (!isContinued || (await isShown(end)));
  };
}

async function readValidation(store: DssContents, contents: Uint8Array | null): Promise<ReadValidation> {
  const { certs, crls, ocsps } = await validationFor(store, contents);
  const certificates = certs.flatMap((blob) => {
    try {
      return readCertificates(blob);
    } catch {
      return []; // one that can't be read leaves the others
    }
  });
  return { certs: certificates, crls: readCrls(crls), ocsps: readOcspResponses(ocsps) };
}
