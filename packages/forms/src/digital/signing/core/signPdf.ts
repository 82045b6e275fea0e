/*
 * Signs a PDF by writing a new part behind its bytes, with a gap of zeros that the finished
 * signature is then written into. `signPdf` reads the file, looks for earlier signatures and
 * refuses what can't be signed; a `Signing` then does the work once. Its steps share one
 * `UpdatedObjects` and one `SignaturePen`, which gather the field, its look and the audit page in
 * memory until `#unsignedFile` writes them out. Only then are the bytes around the gap hashed and
 * signed. Validation data goes either into the signature, where it has to be known before the gap
 * is sized, or behind the signed file.
 */
import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { AuditRecord, AuditTime, SignatureFontFiles, ValidationPlace } from "@quorvel/core/bridge/signing";
import { sameBytes } from "@quorvel/core/bytes";
import {
  loadPdfAsIs,
  PDFArray,
  type PDFDict,
  type PDFDocument,
  PDFInvalidObject,
  PDFName,
  type PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { ParsedCertificate, RevocationFetch } from "../../certificates/certificate";
import { holderName, holderNames } from "../../certificates/certificateNames";
import { buildSignedData } from "../../cms/buildSignedData";
import { parseSignedData } from "../../cms/signedData";
import type { DigestName } from "../../keys/provider/algorithms";
import { digest } from "../../keys/provider/digests";
import { type CmsSigner, importSigningKey, keySigner } from "../../keys/provider/signingKeys";
import { verifySignature } from "../../keys/provider/verifySignature";
import { requestTimestamp, type TimestampFetch } from "../../time-stamps/requestTimestamp";
import { appendObjects, reserveNumbers } from "../../update/objectsUpdate";
import { addValidationData } from "../../validation-data/addValidationData";
import type { ValidationLists } from "../../validation-data/readDss";
import { looksSigned } from "../../verification/looksSigned";
import { changesAfter } from "../../verification/revisions/compare";
import { ratePermission } from "../../verification/revisions/rating";
import { scanPdfSignatures, scanSignatureObjects } from "../../verification/revisions/scanSignatures";
import type { SignatureEntry } from "../../verification/revisions/signaturesAndChanges";
import { SignaturePen } from "../appearance/signaturePen";
import { addAuditPage } from "../audit/auditPage";
import { auditRecord, sha256Text, tokenTime } from "../audit/auditRecord";
import { UpdatedObjects } from "./documentChanges";
import { askIssuers, type SignatureArchive } from "./revocationArchive";
import { SignatureGap, signatureDictionary } from "./signatureDictionary";
import { dressWidget, type FieldWishes, fieldToSign } from "./signatureField";
import { SignError } from "./signError";

export interface SignOptions extends FieldWishes {
  readonly certificate: ParsedCertificate;
  readonly chain: readonly ParsedCertificate[];
  /** What signs: somebody who holds the key, or the key itself as a DER PrivateKeyInfo. */
  readonly signer?: CmsSigner;
  /**
   * Used only when there is no `signer`. The same goes for `digest`, which is applied while this
   * key is imported.
   */
  readonly privateKey?: Uint8Array;
  readonly digest?: DigestName;
  readonly reason?: string;
  readonly location?: string;
  readonly contactInfo?: string;
  /** The changes that a certification still allows; absent for an approval signature. */
  readonly certify?: 1 | 2 | 3;
  readonly subFilter?: AuditRecord["subFilter"];
  /** A time stamp takes both. */
  readonly timestampUrl?: string;
  readonly fetch?: TimestampFetch;
  readonly validation?: { readonly fetch: RevocationFetch };
  readonly audit?: { readonly page: boolean; readonly document: string | null };
  /** In milliseconds. */
  readonly time?: number;
  /** For what the signature shows; the standard fonts stand in for them. */
  readonly fonts?: SignatureFontFiles;
  /** Encrypts the signed file, whose plain form the page was given as the file to sign. */
  readonly lockUpdate?: (signed: Uint8Array) => Promise<Uint8Array>;
  /** The encrypted file, which the answer of `lockUpdate` has to begin with. */
  readonly lockedBefore?: Uint8Array;
}

export interface SignedPdf {
  readonly bytes: Uint8Array;
  readonly field: string;
  /**
   * Present whenever validation was asked for. `where` is "signature" for data inside the
   * signature and "store" for data meant to follow it; `missing` holds names of certificate
   * holders.
   */
  readonly validation?: { readonly where: ValidationPlace; readonly missing: string[]; readonly revoked?: string[] };
  readonly audit?: AuditRecord;
}

/** How far the time that the person saw may be from the clock. */
const MAX_SHOWN_DIFFERENCE = 300_000;
/**
 * Room for the signature apart from the certificates and the archive, whose sizes are added to it
 * in `#unsignedFile`.
 */
const RESERVED_BYTES = 8192;
const TIMESTAMP_BYTES = 8192;
const CERTIFIED = "This file is certified with no changes allowed, so nothing can be added to it";

/** Signs a PDF by appending to it, so that earlier signatures stay valid. Throws a `SignError` or a `TimestampError`. */
export async function signPdf(bytes: Uint8Array, options: SignOptions): Promise<SignedPdf> {
  const objects = PdfObjects.open(bytes);
  if (objects.encrypted) throw new SignError("Encrypted PDFs cannot be signed here", "encrypted");
  const earlier = scanSignatureObjects(objects, bytes, options.lockedBefore).signatures;
  // Either sign is enough: a file that looks signed counts as signed even when the scan lists no
  // signature. It then can't be certified and gets no audit page.
  const isSigned = earlier.length > 0 || looksSigned(bytes);
  const root = objects.dict(objects.trailer?.entries.get("Root"));
  if (options.certify && (isSigned || root?.entries.has("Perms"))) {
    throw new SignError("This PDF is already signed. Certify a document before anyone signs it.", "signed");
  }
  const signer = await signerOf(options);
  const document = await openDocument(bytes, objects);
  // Has to come before `Signing` is made, whose `UpdatedObjects` takes the largest object number
  // of that moment as the border between old and new objects.
  reserveNumbers(document, bytes);
  return new Signing(bytes, document, signer, options, isSigned, earlier).run();
}

async function openDocument(bytes: Uint8Array, objects: PdfObjects): Promise<PDFDocument> {
  try {
    const document = await loadPdfAsIs(bytes, objects);
    document.getPages(); // fails for a damaged page tree
    return document;
  } catch {
    throw new SignError("This PDF could not be read", "field");
  }
}

async function signerOf({ signer, privateKey, digest: name }: SignOptions): Promise<CmsSigner> {
  if (signer) return signer;
  if (!privateKey) throw new SignError("There is no key to sign with", "key");
  try {
    return keySigner(await importSigningKey(privateKey, name));
  } catch (error) {
    throw new SignError((error as Error).message || "This key cannot sign", "key");
  }
}

/**
 * A given `time` wins. Otherwise the time shown to the person is kept while it is near the clock:
 * one from 4 minutes ago (240,000 ms) is used, one from 6 minutes ago (360,000 ms) gives way to
 * the present.
 */
function signingTime({ time, appearance }: SignOptions): number {
  const now = Date.now();
  const shown = appearance?.time ?? now;
  return time ?? (Math.abs(shown - now) <= MAX_SHOWN_DIFFERENCE ? shown : now);
}

/** Which fields are locked by signing this one; null for none. */
function lockOf(field: PDFDict): string | null {
  const lock = dictEntry(field, "Lock");
  const action = lock && nameEntry(lock, "Action");
  // The action is put into the signature dictionary as raw text, so no names but the three known
  // ones get through. "Include" with one field "a" gives `/Action /Include /Fields [ (a) ]`.
  if (!action || !LOCK_ACTIONS.has(action)) return null;
  const fields = lock.lookup(PDFName.of("Fields"));
  return `/Action /${action}${fields instanceof PDFArray ? ` /Fields ${fields}` : ""}`;
}

const LOCK_ACTIONS: ReadonlySet<string> = new Set(["All", "Include", "Exclude"]);

/** One signing of one file. */
class Signing {
  /**
   * Fixed once, so that the chain check, the visible signature, the dictionary and the audit
   * record all speak of the same moment.
   */
  readonly #time: number;
  readonly #name: string;
  readonly #changes: UpdatedObjects;
  readonly #pen: SignaturePen;
  readonly #timestamp: ((data: Uint8Array) => Promise<Uint8Array>) | undefined;

  constructor(
    private readonly bytes: Uint8Array,
    private readonly document: PDFDocument,
    private readonly signer: CmsSigner,
    private readonly options: SignOptions,
    private readonly isSigned: boolean,
    private readonly earlier: readonly SignatureEntry[],
  ) {
    this.#time = signingTime(options);
    this.#name = holderName(options.certificate.subject);
    this.#changes = new UpdatedObjects(document);
    this.#pen = new SignaturePen(document, options.fonts);
    const { timestampUrl, fetch } = options;
    if (timestampUrl && fetch) this.#timestamp = (data) => requestTimestamp(timestampUrl, data, fetch);
  }

  async run(): Promise<SignedPdf> {
    const { certificate, chain, certify, reason, location, audit, validation, lockUpdate, lockedBefore } = this.options;
    // Asked before the document is touched: a revoked certificate ends the signing here, and an
    // archive for the inside of the signature must be known before its gap is sized.
    const answers = validation ? await askIssuers(certificate, chain, this.#time, validation.fetch) : null;
    const [revoked] = holderNames(answers?.found.revoked ?? []);
    if (revoked) throw new SignError(`The certificate of ${revoked} was revoked, so nothing was signed`, "key");
    const { name, field, widget } = await fieldToSign(this.#changes, this.options);
    // Waits for `fieldToSign`, which settles the name that the locks are compared with. The
    // changes so far are only in memory, so a refusal leaves no half-written file.
    for (const signature of this.earlier) refuseIfForbidden(signature, name);
    await dressWidget(this.#changes, this.#pen, widget, this.options.appearance, {
      name: this.#name,
      time: this.#time,
      reason,
    });
    // For an encrypted file this is the hash of the encrypted bytes, not of the plain form that is
    // worked on here.
    const hashBefore = audit ? await sha256Text(lockedBefore ?? this.bytes) : "";
    // Another page would break the signatures that are there.
    const page = audit?.page && !this.isSigned ? await this.#addAuditPage(name, hashBefore) : null;
    // Comes after the last drawing, as the widget and the audit page share the pen, and before
    // `#unsignedFile` collects the objects to write.
    this.#pen.finish();
    // Nothing can be added later to a file that allows no changes, nor here to an encrypted one.
    const inside = certify === 1 || lockUpdate ? answers : null;
    // `#unsignedFile` and `#signature` must get the same archive: the first reserves room for
    // exactly the certificates and data that the second puts in.
    const archive = inside ?? { chain };

    const { file, place } = await this.#unsignedFile(field, archive);
    // `signedBytes` writes the byte range into the file first, since the range is itself signed.
    // `place` works on the same array as `file`, so after `fill` that array is the signed file.
    const cms = await this.#signature(place.signedBytes(), archive);
    place.fill(cms);
    const stored = answers && !inside ? await this.#storeValidation(file, name, answers.found) : null;
    const result = {
      bytes: stored?.bytes ?? file,
      field: name,
      ...(inside && { validation: { where: "signature" as const, missing: holderNames(inside.found.missing) } }),
      ...(stored && { validation: { where: "store" as const, ...stored.told } }),
    };
    if (!audit) return result;
    // Made last, because it takes the finished bytes, including validation data stored behind the
    // signature.
    const record = await auditRecord({
      certificate,
      reason,
      location,
      field: name,
      document: audit.document,
      subFilter: this.#subFilter,
      hashBefore,
      time: this.#time,
      timestampUrl: this.options.timestampUrl,
      cms,
      signedFile: result.bytes,
      pageTime: page?.time ?? null,
      auditPage: page?.number ?? null,
      validationData: result.validation?.where ?? null,
    });
    return { ...result, audit: record };
  }

  get #subFilter(): AuditRecord["subFilter"] {
    return this.options.subFilter ?? "adbe.pkcs7.detached";
  }

  async #addAuditPage(field: string, hashBefore: string): Promise<{ time: AuditTime; number: number }> {
    const { certificate, reason, location, certify, audit } = this.options;
    // Counted before the page is added, so a file of 3 pages reports its audit page as number 4.
    const pages = this.document.getPageCount();
    const time = (await this.#stampedTime()) ?? { time: new Date(this.#time).toISOString(), source: "computer" };
    const fingerprint = await sha256Text(certificate.der);
    const facts = { certificate, reason, location, certify, field, hashBefore, fingerprint, time, pages };
    addAuditPage(this.#changes, this.#pen, { ...facts, document: audit?.document ?? null });
    return { time, number: pages + 1 };
  }

  /** The page can do without it: the signature gets a stamp of its own, and that one has to succeed. */
  async #stampedTime(): Promise<AuditTime | null> {
    try {
      // Stamps the file as it was before signing, since the signed one doesn't exist yet. Without
      // a time stamp server this gives null, and the page shows the computer's time.
      const token = await this.#timestamp?.(this.bytes);
      return token ? await tokenTime(token, this.bytes, this.options.timestampUrl) : null;
    } catch {
      return null;
    }
  }

  /** The file with everything but the signature. */
  async #unsignedFile(
    field: Parameters<UpdatedObjects["set"]>[0],
    { value, chain }: SignatureArchive,
  ): Promise<{ file: Uint8Array; place: SignatureGap }> {
    const { certificate, reason, location, contactInfo, certify, lockUpdate, lockedBefore } = this.options;
    const { catalog, context } = this.document;
    // The gap grows with what goes into it. Certificates of 1,500 and 1,200 bytes with a time
    // stamp and no archive give 8,192 + 8,192 + 2,700 = 19,084 bytes, written as 38,168 hex
    // digits.
    const brought = [certificate, ...chain].reduce((sum, { der }) => sum + der.length, value?.length ?? 0);
    const reserved = RESERVED_BYTES + (this.#timestamp ? TIMESTAMP_BYTES : 0) + brought;
    const root = context.trailerInfo.Root as PDFRef;
    const facts = { time: this.#time, name: this.#name, reason, location, contactInfo, certify, reserved };
    const rules = { lock: lockOf(field.dict), catalog: `${root}` };
    const dictionary = signatureDictionary({ ...facts, ...rules, subFilter: this.#subFilter });
    // Registered as raw bytes, because `SignatureGap.find` looks for the placeholder and its zeros
    // exactly as they were spelled.
    const signature = context.register(PDFInvalidObject.of(dictionary));
    this.#changes.set(field, "V", signature);
    if (certify) {
      // Replaces the whole entry. Nothing is lost by that, as `signPdf` refuses to certify a file
      // whose catalog already has "Perms".
      this.#changes.set({ dict: catalog, object: root }, "Perms", context.obj({ DocMDP: signature }));
    }
    const plain = await appendObjects(this.bytes, this.document, this.#changes.objects);
    // Checks the plain form, before `lockUpdate` encrypts it and before any signature is made.
    await this.#refuseToBreak(plain);
    const file = lockUpdate ? await lockUpdate(plain) : plain;
    // The search for the gap starts behind the earlier bytes, so a placeholder in the old part
    // isn't taken for the new one. When an encrypted file comes without `lockedBefore`, there is
    // no beginning to compare and the search covers the whole file.
    const before = lockUpdate ? (lockedBefore ?? new Uint8Array()) : this.bytes;
    const isContinued = !lockUpdate || sameBytes(file.subarray(0, before.length), before);
    const place = isContinued ? SignatureGap.find(file, before.length, reserved) : null;
    if (!place) throw new SignError("The encrypted drawing could not be prepared for signing", "encrypted");
    return { file, place };
  }

  /** Looks at what was written as a reader of the earlier signatures will: damaged files can be read in other ways. */
  async #refuseToBreak(written: Uint8Array): Promise<void> {
    if (this.earlier.length === 0) return;
    const changes = await changesAfter(written, this.bytes.length).catch(() => null);
    const { signatures } = await scanPdfSignatures(written, this.options.lockedBefore);
    // An earlier signature is kept if it is found again under the same object and the update,
    // rated by its own certification and lock, is unmodified or allowed. One that fails is enough
    // to refuse.
    const isKept = ({ sigObject, docMdp, lock, field }: SignatureEntry) =>
      signatures.some((signature) => signature.sigObject === sigObject) &&
      (!changes || ["unmodified", "allowed"].includes(ratePermission(changes, docMdp, lock, field).status));
    if (!this.earlier.every(isKept)) {
      throw new SignError("This file can't be signed without breaking an earlier signature", "signed");
    }
  }

  async #signature(signed: Uint8Array, { chain, value }: SignatureArchive): Promise<Uint8Array> {
    const { certificate } = this.options;
    // The content is hashed with the signer's own digest. A CAdES signature gets no signing time
    // among its attributes; the time still stands in the dictionary as /M.
    const cms = await buildSignedData({
      certificate,
      chain,
      signer: this.signer,
      contentDigest: await digest(this.signer.digest, signed),
      signingTime: this.#subFilter === "ETSI.CAdES.detached" ? null : this.#time,
      ...(this.#timestamp && { timestamp: this.#timestamp }),
      ...(value && { revocationArchive: value }),
    });
    // Reads back what was just built and checks it against the certificate's public key. A
    // `CmsSigner` may hold its key elsewhere, so a mismatch with the certificate shows only in the
    // result.
    const [made] = parseSignedData(cms).signers;
    const { spki, keyAlgorithm } = certificate;
    const { signatureAlgorithm, signature, signedAttrsDer, digestAlgorithm } = made!;
    const verdict = await verifySignature(
      spki,
      keyAlgorithm,
      signatureAlgorithm,
      signature,
      signedAttrsDer!,
      digestAlgorithm.oid,
    );
    if (verdict === "invalid") throw new SignError("The key does not belong to the certificate", "key");
    return cms;
  }

  /** A signature is as good without it, so a failure only shows in what is missing. */
  async #storeValidation(
    file: Uint8Array,
    field: string,
    known: ValidationLists,
  ): Promise<{ bytes: Uint8Array; told: { missing: string[]; revoked?: string[] } }> {
    try {
      const { fetch } = this.options.validation!;
      // Looks at the new field alone and hands over what the issuers answered before the signing.
      const { bytes, signatures } = await addValidationData(file, { fetch, fields: [field], at: this.#time, known });
      // If no entry comes back for the field, the signer is named as missing.
      const [{ missing, revoked } = { missing: [this.#name], revoked: [] }] = signatures;
      // The signer's own would have been refused, so it is the time stamp authority's.
      return { bytes, told: { missing: [...missing], ...(revoked.length > 0 && { revoked: [...revoked] }) } };
    } catch {
      // Falls back to the signed file as it was passed in, so the signature survives a failure
      // here.
      return { bytes: file, told: { missing: [this.#name] } };
    }
  }
}

/** Refuses what would break an earlier signature. */
function refuseIfForbidden({ docMdp, lock, field }: SignatureEntry, name: string): void {
  // Describes the signing as a change before anything is written, and rates it by the rules of one
  // earlier signature. `#refuseToBreak` later rates the changes actually written.
  const change = { object: 0, kind: "signature", type: "Signature", added: true } as const;
  const { status, lockedFieldsChanged } = ratePermission(
    { changes: [change], changedFields: [name] },
    docMdp,
    lock,
    field,
  );
  // Tested before the status, so that a locked field is named in the message instead of being
  // reported as a certified file.
  if (lockedFieldsChanged.length > 0) {
    throw new SignError(`The field "${name}" is locked by an earlier signature`, "signed");
  }
  if (status === "disallowed") throw new SignError(CERTIFIED, "signed");
}
