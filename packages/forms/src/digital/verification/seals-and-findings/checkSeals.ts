/*
 * Goes through the annotations of each page, picks those that carry the seal key and gives each a
 * state and a sentence to show. `SealReader` first follows the widget up to the field that holds
 * its signature value, then finds the finished check with the same object number. Only then does
 * it judge, using that check, the stored hash of the sheet and the certificate asked for. The
 * signature checks come from the caller and must belong to the same file, as object numbers are
 * all that links them. One reader serves all seals, so sheet hashes and the count of signature
 * uses are shared.
 */
import { SEAL_KEY } from "@quorvel/annotations/pdf/ownKeys";
import { hexText } from "@quorvel/core/hexText";
import {
  loadPdfAsIs,
  PDFArray,
  PDFBool,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRef,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { digest } from "../../keys/provider/digests";
import { sheetHash } from "../../update/sheetHash";
import type { ObjectChange, SignatureRect } from "../revisions/signaturesAndChanges";
import type { SignatureCheck } from "../signature-check/signatureCheck";

export type SealState =
  "copy" | "unverifiable" | "unsigned" | "unreadable" | "changed" | "different" | "expired" | "valid" | "warning";

/** An engineer's stamp inside a signature field, or a picture of one. */
export interface SealCheck {
  readonly state: SealState;
  /** The sentence that is shown. */
  readonly text: string;
  /** Counted from 0. */
  readonly page: number;
  /**
   * Null unless the annotation has a rectangle of four entries.
   */
  readonly rect: SignatureRect | null;
  /**
   * Null for a copy and for a field structure that loops, where no name is worked out.
   */
  readonly field: string | null;
  /**
   * Null until a check has been matched to the seal, and also where that check names nobody.
   */
  readonly signer: string | null;
  /** The page shows something else than it did when it was sealed. */
  readonly sheetChanged: boolean;
  /**
   * True in the state "valid" alone; a warning does not count.
   */
  readonly trusted: boolean;
}

const MAX_PARENTS = 30;
const MAX_FIELD_DICTIONARIES = 20_000;

/** Lists the seals of a file, by page. Of an encrypted file it takes the plain copy. */
export async function checkSeals(bytes: Uint8Array, checks: readonly SignatureCheck[]): Promise<SealCheck[]> {
  const document = await loadPdfAsIs(bytes);
  // The time is taken once, so all seals of a run are measured against the same moment.
  const reader = new SealReader(document, checks, Date.now());
  const seals: SealCheck[] = [];
  for (const [page, { node }] of document.getPages().entries()) {
    const annotations = node.lookup(name("Annots"));
    if (!(annotations instanceof PDFArray)) continue;
    for (let index = 0; index < annotations.size(); index++) {
      const annotation = annotations.lookup(index);
      // Only a true boolean marks a seal; the key with some other value does not.
      if (!(annotation instanceof PDFDict) || annotation.lookup(name(SEAL_KEY)) !== PDFBool.True) continue;
      const place = { page, rect: rectOf(annotation) };
      // The defaults stand first so that an early verdict, which leaves these fields out, still
      // gives a complete entry.
      const found = { field: null, signer: null, sheetChanged: false, ...(await reader.read(annotation, page)) };
      seals.push({ ...place, ...found, trusted: found.state === "valid" });
    }
  }
  return seals;
}

type Verdict = Pick<SealCheck, "state" | "text"> & Partial<Pick<SealCheck, "field" | "signer" | "sheetChanged">>;

const name = (text: string) => PDFName.of(text);

class SealReader {
  /**
   * Holds promises by page, so several seals on one sheet share a single hash.
   */
  readonly #sheets = new Map<number, Promise<string>>();
  #uses: ReadonlyMap<PDFRef, number> | null = null;

  constructor(
    private readonly document: PDFDocument,
    private readonly checks: readonly SignatureCheck[],
    private readonly now: number,
  ) {}

  /**
   * Settles the cases in which no check can be assigned to the seal, then leaves the rest to
   * `#judge`. Each early return names the field as soon as it is known.
   */
  async read(annotation: PDFDict, page: number): Promise<Verdict> {
    if (annotation.lookup(name("Subtype")) !== name("Widget")) {
      return { state: "copy", text: "Seal not signed (copy)" };
    }
    const chain = parentsOf(annotation);
    if (!chain) return { state: "unverifiable", text: "Cannot verify: the seal's field structure loops" };
    const field = fieldName(chain);
    // The chain starts at the widget, so this finds the nearest dictionary with a value; a widget
    // often leaves it to its parent.
    const holder = chain.find((dict) => dict.has(name("V")));
    if (!holder) return { state: "unsigned", text: "Not signed", field };
    // `get` keeps the reference where `lookup` would resolve it, and its object number is what
    // leads to the check.
    const value = holder.get(name("V"));
    const unreadable = { state: "unreadable", text: "Not valid: the signature cannot be read", field } as const;
    // A signature written straight into the field has no object number to match, which is why it
    // cannot be verified rather than being unreadable.
    if (value instanceof PDFDict) {
      return { state: "unverifiable", text: "Cannot verify: the signature is not stored as its own object", field };
    }
    if (!(value instanceof PDFRef) || !(this.document.context.lookup(value) instanceof PDFDict)) return unreadable;
    const found = this.checks.filter(({ sigObject }) => sigObject === value.objectNumber);
    // Timestamp checks are left out of the first count. The second looks at the file itself: two
    // fields that both refer to object 12 give 2, so neither seal can claim the signature.
    if (found.filter(({ kind }) => kind !== "timestamp").length > 1 || this.#usesOf(value) > 1) {
      return { state: "unverifiable", text: "Cannot verify: another field uses the same signature", field };
    }
    const [check] = found;
    if (!check) return unreadable;
    const sheetChanged = await this.#isSheetChanged(annotation, page);
    return {
      field,
      signer: check.signer,
      sheetChanged,
      ...(await this.#judge(annotation, holder, check, sheetChanged)),
    };
  }

  /**
   * The first case that applies decides, so the order is part of the result: damage and changes
   * come before questions about the certificate, and "valid" needs all of them passed.
   */
  async #judge(
    widget: PDFDict,
    field: PDFDict,
    check: SignatureCheck,
    sheetChanged: boolean,
  ): Promise<Pick<SealCheck, "state" | "text">> {
    const signer = check.signer ?? "unknown signer";
    if (check.document === "damaged-signature") {
      return { state: "unreadable", text: "Not valid: the signature cannot be read" };
    }
    if (check.document === "cannot-verify") {
      return { state: "unverifiable", text: "Cannot verify: two readings of the file disagree" };
    }
    // All three must hold: the badge, the state of the document and each later change. An empty
    // list of changes passes.
    const isIntact = check.badge !== "invalid" && check.document === "ok" && check.changes.every(leavesSealsAlone);
    if (!isIntact || sheetChanged) return { state: "changed", text: "Not valid: document changed after sealing" };
    // `field` is the dictionary that holds the value, so this counts the kids that share one
    // signature; one kid or none passes.
    const kids = field.lookup(name("Kids"));
    if (kids instanceof PDFArray && kids.size() > 1) {
      return { state: "unverifiable", text: "Cannot verify: the seal's field has more than one widget" };
    }
    const wanted = textOf(widget.lookup(name("QVSealCert"))).toLowerCase();
    const { certificate } = check;
    // A seal that asks for no certificate skips this test. If it asks for one and the check has
    // none, the comparison is with null and the seal counts as different.
    if (wanted && wanted !== (certificate && hexText(await digest("SHA-256", certificate.der)))) {
      const text = `Not valid: sealed by ${signer} with a different certificate from the one requested`;
      return { state: "different", text };
    }
    // Must precede the test against the present time, or a certificate that had already expired at
    // sealing would get the milder sentence below.
    if (check.chain?.problems.some(({ problem }) => problem === "expired")) {
      return { state: "expired", text: `Not valid: ${signer}'s certificate had expired when it was sealed` };
    }
    if (certificate && certificate.notAfter < this.now) {
      return { state: "expired", text: `Sealed by ${signer}, but the certificate has expired since` };
    }
    // A badge that nobody can vouch for must not be shown as a valid seal.
    if (check.trust === "trusted" && check.badge === "valid") {
      return { state: "valid", text: `Valid, sealed by ${signer}` };
    }
    // An invalid badge was turned away above, so what arrives here is a badge that is neither
    // valid nor invalid.
    if (check.trust === "trusted") {
      return { state: "warning", text: `Sealed by ${signer}, but the signature cannot be fully verified` };
    }
    return {
      state: "warning",
      text: `Sealed by ${signer}, but the signer's certificate is not trusted on this computer`,
    };
  }

  /**
   * Compares the hash stored in the widget with that of the page as it is now. A seal without a
   * stored hash makes no claim about its sheet and counts as unchanged.
   */
  async #isSheetChanged(widget: PDFDict, page: number): Promise<boolean> {
    const stored = textOf(widget.lookup(name("QVSealSheet")));
    if (!stored) return false;
    const current = this.#sheets.get(page) ?? sheetHash(this.document, page);
    // Stored before it is awaited, so what is kept is the running computation and not its result.
    this.#sheets.set(page, current);
    return stored !== (await current);
  }

  /** How many fields and widgets refer to a signature as their value. */
  #usesOf(signature: PDFRef): number {
    // Counted at the first question and kept, since the count walks the form and all pages.
    this.#uses ??= countUses(this.document);
    return this.#uses.get(signature) ?? 0;
  }
}

/** What signing again and adding validation data does to a file. Filled fields and markups have changes of their own. */
export function leavesSealsAlone({ kind, type, added }: ObjectChange): boolean {
  if (kind === "signature" || kind === "validation") return true;
  // A new appearance belongs to a new signature; one that existed before and differs now could
  // alter what the sheet shows.
  if (kind === "appearance") return added;
  // Compares the text of the change exactly, so these names must match what the comparison of
  // revisions writes. Changes to content and annotations end here as false.
  return kind === "form" && FORM_CHANGES.includes(type);
}

/** The changes to a form that a new signature field brings. */
export const FORM_CHANGES: readonly string[] = ["Page annotations", "Form", "Catalog form entries"];

/** The widget and what stands above it; null where that leads in circles. */
function parentsOf(widget: PDFDict): PDFDict[] | null {
  const chain: PDFDict[] = [];
  let next: PDFObject | undefined = widget;
  while (next instanceof PDFDict) {
    // A chain that is merely too long gives null as well: 31 dictionaries pass, a 32nd does not.
    if (chain.includes(next) || chain.length > MAX_PARENTS) return null;
    chain.push(next);
    next = next.lookup(name("Parent"));
  }
  return chain;
}

function fieldName(chain: readonly PDFDict[]): string {
  const names = chain.slice(0, MAX_PARENTS).map((dict) => {
    const partial = dict.lookup(name("T"));
    return partial instanceof PDFString || partial instanceof PDFHexString ? partial.decodeText() : "";
  });
  // The chain runs from the widget upwards, so it is turned round: "", "sig", "form1" becomes
  // "form1.sig", with the nameless widget left out.
  return names.reverse().filter(Boolean).join(".");
}

/**
 * Anything but a string gives "", which the callers take as not stated.
 */
function textOf(value: PDFObject | undefined): string {
  if (value instanceof PDFHexString) return value.decodeText();
  return value instanceof PDFString ? latin1Text(value.asBytes()) : "";
}

function rectOf(annotation: PDFDict): SignatureRect | null {
  const rect = annotation.lookup(name("Rect"));
  if (!(rect instanceof PDFArray) || rect.size() !== 4) return null;
  const side = (index: number) => {
    const value = rect.lookup(index);
    // A side that is no number becomes 0 and does not discard the rectangle.
    return value instanceof PDFNumber ? value.asNumber() : 0;
  };
  return [side(0), side(1), side(2), side(3)];
}

/**
 * Counts for each reference the dictionaries that hold it as their value. Each dictionary counts
 * once, however many paths lead to it, so a field found both in the form and on a page is not
 * taken for two.
 */
function countUses(document: PDFDocument): ReadonlyMap<PDFRef, number> {
  const uses = new Map<PDFRef, number>();
  const seen = new Set<PDFDict>();
  const visit = (value: PDFObject | undefined, depth: number) => {
    if (!(value instanceof PDFDict) || seen.has(value) || depth > MAX_PARENTS) return;
    // Limits the whole walk, while the depth limits a single branch.
    if (seen.size >= MAX_FIELD_DICTIONARIES) return;
    seen.add(value);
    const signature = value.get(name("V"));
    if (signature instanceof PDFRef) uses.set(signature, (uses.get(signature) ?? 0) + 1);
    visitAll(value.lookup(name("Kids")), depth + 1);
    // Going upwards as well finds a parent that the form does not list; `seen` keeps the walk from
    // running back and forth.
    visit(value.lookup(name("Parent")), depth + 1);
  };
  const visitAll = (list: PDFObject | undefined, depth: number) => {
    if (!(list instanceof PDFArray)) return;
    for (let index = 0; index < list.size(); index++) visit(list.lookup(index), depth);
  };
  const form = document.catalog.lookup(name("AcroForm"));
  if (form instanceof PDFDict) visitAll(form.lookup(name("Fields")), 0);
  // The pages are walked too, because a field may stand on a page without being in the form's
  // list.
  for (const { node } of document.getPages()) visitAll(node.lookup(name("Annots")), 0);
  return uses;
}
