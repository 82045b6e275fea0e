/*
 * Writes a page that describes a signing and hangs it at the end of the page tree before the
 * document is signed. The facts are first turned into lines of text by a sheet that keeps a
 * falling baseline, so the order of its calls is the layout of the page. The finished lines become
 * the content of the new page, and the root of the tree gets one more child and a higher count.
 * Whether the signature certifies and whether the time comes from a time stamp decide the wording
 * throughout.
 */
import type { AuditTime } from "@quorvel/core/bridge/signing";
import { type PDFDict, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import type { ParsedCertificate } from "../../certificates/certificate";
import { formatName, holderName } from "../../certificates/certificateNames";
import { isSelfIssued } from "../../certificates/purposes";
import { isTestCertificate } from "../../keys/test-ids/isTestCertificate";
import type { SignatureFont, SignaturePen } from "../appearance/signaturePen";
import type { UpdatedObjects } from "../core/documentChanges";

/** What the audit page tells of a signing. */
export interface AuditFacts {
  readonly document: string | null;
  readonly certificate: ParsedCertificate;
  /** The SHA-256 of the certificate and of the file before signing, in hexadecimal. */
  readonly fingerprint: string;
  readonly hashBefore: string;
  readonly reason?: string;
  readonly location?: string;
  readonly field: string;
  readonly time: AuditTime;
  readonly certify?: 1 | 2 | 3;
  /** How many pages there were before. */
  readonly pages: number;
}

const POLICIES = {
  1: "No changes allowed",
  2: "Form fill-in and signing",
  3: "Form fill-in, signing and commenting",
} as const;

const REGULAR: SignatureFont = { name: "F1", family: "Helvetica" };
const BOLD: SignatureFont = { name: "F2", family: "Helvetica", bold: true };
/**
 * With font files the pen has no face of fixed width and draws these rows in its plain one;
 * without them they are in Courier.
 */
const FIXED: SignatureFont = { name: "F3", family: "Courier" };

/** In points: A4, with its margins. */
const PAGE = { width: 595.28, height: 841.89, left: 56, values: 200, top: 769.89 } as const;

/** Adds a page to the end of an unsigned document that tells who signs it, when and how. */
export function addAuditPage(changes: UpdatedObjects, pen: SignaturePen, facts: AuditFacts): void {
  const { document } = changes;
  const { catalog, context } = document;
  const root = catalog.get(PDFName.of("Pages"));
  // The tree is changed as an object of its own, so it has to be referred to and not written
  // inside the catalog.
  if (!(root instanceof PDFRef)) throw new Error("This PDF has no pages");
  const tree = { dict: context.lookup(root) as PDFDict, object: root };
  // Has to come before pen.resources below: with font files the pen lists only the faces that a
  // line has already used.
  const content = auditText(pen, facts);
  const box = [0, 0, PAGE.width, PAGE.height];
  const page = context.obj({
    Type: "Page",
    Parent: root,
    // Without boxes and a rotation of its own the page would take over those of the drawings.
    MediaBox: box,
    CropBox: box,
    Rotate: 0,
    Resources: { Font: pen.resources([REGULAR, BOLD, FIXED]) },
    Contents: context.register(context.stream(content)),
  });
  // Added directly to the root, so the page comes last and no count of a branch further down needs
  // to change.
  changes.append(tree, "Kids", context.register(page));
  // The root counts the pages of the whole tree, so facts.pages has to be the full number before
  // this one: 3 becomes 4.
  changes.set(tree, "Count", context.obj(facts.pages + 1));
}

function auditText(pen: SignaturePen, facts: AuditFacts): string {
  const { document, certificate, reason, location, field, hashBefore, time, certify, pages, fingerprint } = facts;
  // Undefined for a plain signature, which is what the choices of wording below test for.
  const policy = certify && POLICIES[certify];
  const isStamped = time.source === "timestamp";
  // Expects an ISO time in UTC: "2026-12-31T17:30:05.000Z" becomes "2026-12-31 17:30:05 UTC".
  const moment = `${time.time.slice(0, 19).replace("T", " ")} UTC`;
  const authority = `${time.authority ?? "time stamping authority"}${time.url ? ` (${time.url})` : ""}`;
  const day = (milliseconds: number) => new Date(milliseconds).toISOString().slice(0, 10);
  const sheet = new AuditSheet(pen);
  sheet.heading(policy ? "Certification audit trail" : "Signature audit trail", 18, 18);
  const act = policy ? "certifying" : "signing";
  sheet.line(`Added by Quorvel PDF before ${act}, so the digital signature covers this page.`, 28);
  sheet.row("Document", document);
  sheet.row("Pages", `${pages} before this page`);
  sheet.row(policy ? "Certified by" : "Signed by", holderName(certificate.subject));
  if (policy) sheet.row("Change policy", policy);
  sheet.row("Signature field", field);
  sheet.row(isStamped ? "Trusted time" : "Time (computer clock)", moment);
  // Left out entirely for the computer's clock, whereas a missing reason or place keeps its row
  // and shows a dash.
  if (isStamped) sheet.row("Time from", authority);
  sheet.row("Reason", reason);
  sheet.row("Place", location);
  sheet.row("SHA-256 before signing", hashBefore, FIXED);
  sheet.heading("Certificate", 12, 20, 6);
  sheet.row("Issued to", formatName(certificate.subject));
  sheet.row("Issued by", formatName(certificate.issuer));
  sheet.row("Serial number", certificate.serial.toUpperCase(), FIXED);
  sheet.row("SHA-256 fingerprint", fingerprint, FIXED);
  sheet.row("Valid", `${day(certificate.notBefore)} to ${day(certificate.notAfter)}`);
  sheet.heading("Events", 12, 20, 6);
  // The moment stands in the label column here, so the events read as a list by time.
  sheet.row(moment, policy ? `Certified: ${policy.toLowerCase()}` : "Signed");
  sheet.row("Later", "Changes saved after this are listed by Quorvel's signatures panel when the file is opened");
  sheet.space(6);
  for (const note of notes(certificate, isStamped)) sheet.note(note);
  return sheet.content.join("\n");
}

function notes(certificate: ParsedCertificate, isStamped: boolean): string[] {
  const time = isStamped
    ? "The trusted time above was given by the time stamping authority just before signing. The signature carries its own time stamp from the same authority, which is the time a signature checker shows."
    : "No time stamping authority was used, so the time above is only the signing computer's clock.";
  const hash =
    "The SHA-256 of the signed file cannot appear on the page it covers; it is in the JSON audit record kept with the file.";
  // Asked before isSelfIssued, so a test certificate that is also self-issued gets only the note
  // about tests.
  if (isTestCertificate(certificate)) {
    const test =
      "TEST CERTIFICATE: made by Quorvel PDF for trying signatures. It proves the document has not changed since signing and when it was signed, but not who signed it.";
    return [time, hash, test];
  }
  const selfSigned =
    "Self-signed certificate: it proves the document has not changed since signing, but a checker cannot confirm who signed it.";
  return isSelfIssued(certificate) ? [time, hash, selfSigned] : [time, hash];
}

/** Writes from the top of the page down. */
class AuditSheet {
  readonly content: string[] = [];
  /**
   * The baseline of the next line. PDF counts y from the bottom of the page, so moving on means
   * subtracting.
   */
  #y: number = PAGE.top;

  constructor(private readonly pen: SignaturePen) {}

  space(height: number): void {
    this.#y -= height;
  }

  heading(text: string, size: number, height: number, above = 0): void {
    this.space(above);
    this.#write(text, BOLD, size, PAGE.left);
    this.space(height);
  }

  line(text: string, height: number): void {
    this.#write(text, REGULAR, 9, PAGE.left);
    this.space(height);
  }

  /**
   * The label shares its baseline with the first line of the value. Further lines follow 13 lower
   * each, and 18 come after the last, so a value of two lines takes 31.
   */
  row(label: string, value: string | null | undefined, font = REGULAR): void {
    this.#write(label, BOLD, 10, PAGE.left);
    // A SHA-256 in hexadecimal has 64 characters and so stays on one line. In Courier, whose
    // letters are 0.6 of the size wide, that is about 326 points, from 200 to 526 on a page 595
    // wide.
    const [size, characters] = font === FIXED ? [8.5, 64] : [10, 70];
    // An empty text counts as missing too and becomes a dash.
    for (const [index, line] of wrapped(value || "-", characters).entries()) {
      if (index > 0) this.space(13);
      this.#write(line, font, size, PAGE.values);
    }
    this.space(18);
  }

  note(text: string): void {
    for (const line of wrapped(text, 95)) this.line(line, 12);
    this.space(6);
  }

  #write(text: string, font: SignatureFont, size: number, x: number): void {
    this.content.push(this.pen.line(text, font, size, x, this.#y));
  }
}

/** Lines of at most so many characters, broken at blanks. A longer word is cut. */
function wrapped(text: string, characters: number): string[] {
  const lines: string[] = [];
  let line = "";
  // Longer words are cut into pieces first, so each piece fits on a line. The u flag keeps a
  // character made of two code units whole, and the empty strings that blanks at the ends leave
  // behind vanish.
  for (const word of text.split(/\s+/).flatMap((long) => long.match(new RegExp(`.{1,${characters}}`, "gu")) ?? [])) {
    // The 1 is the blank between the words. With 5 characters, "aaaa bb cc" gives "aaaa" and "bb
    // cc": 4 + 1 + 2 is too long, 2 + 1 + 2 just fits. An empty line takes the word without a
    // test, so no blank line comes first.
    if (line && line.length + 1 + word.length > characters) {
      lines.push(line);
      line = word;
    } else {
      line = line ? `${line} ${word}` : word;
    }
  }
  // The last line is still open here. An empty text thus gives one empty line, not none.
  return [...lines, line];
}
