import { decryptFile, updateEncryptedFile } from "@app/adapter/documents/file-work/fileWork";
import { downloadBlob, drawingBaseName, type KeptFile } from "@app/drawings/exporting/downloads";
import { allMarkupsHidden, hiddenLeftOutText, hideModeOfView } from "@app/drawings/exporting/hiddenMarkups";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { agreesToBreak, askAnyway } from "@app/drawings/exporting/signatureWarning";
import { openBytes } from "@app/drawings/opening/openBytes";
import { leftOutIds } from "@app/model/measuring/rules/leftOutMarkups";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { inTurnOf } from "@app/state/drawing/turns";
import { engineFor, engineInFront } from "@app/state/engine-access/adapterAccess";
import { sessionAllows } from "@app/state/engine-access/sessionPermissions";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { pdfFontFetcher } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import type {
  LockUpdate,
  SignatureAppearance,
  SignatureFontFiles,
  SigningIdentity,
  SignRequest,
  SignResult,
} from "@quorvel/core/bridge/signing";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import type { DocMdpLevel } from "@quorvel/forms/digital/verification/revisions/signaturesAndChanges";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { ensureChecked } from "./checking";
import { isInField, pictureInField, placedSignatures } from "./placedSignatures";
import { desktopSigns, routeSignRequest } from "./routeSignRequest";
import { closeSign, signaturesStore } from "./signaturesState";
import { rememberTsaUrl } from "./signingSettings";
import { validationNote } from "./validationTexts";

export type SignTarget =
  | { readonly kind: "placed"; readonly id: string }
  | { readonly kind: "field"; readonly field: string }
  | { readonly kind: "invisible" };

export interface SigningChoices {
  readonly identity: SigningIdentity;
  readonly target: SignTarget;
  readonly reason: string;
  readonly location: string;
  readonly certify: DocMdpLevel | null;
  /** Empty for no time stamp. */
  readonly timestampUrl: string;
  readonly validation: boolean;
  readonly auditPage: boolean;
  /** Saves the record of the signing beside the signed copy. */
  readonly auditRecord: boolean;
  readonly seal: boolean;
}

/** A signed file that lies where the person keeps it. */
interface SignedCopy extends KeptFile {
  readonly result: SignResult & { readonly ok: true };
  /** The standards that the drawing's file kept to, and the signed one doesn't. */
  readonly lostStandards: readonly string[];
}

/** What is signed, and what encrypts it again if the drawing is protected. */
interface UnsignedFile {
  readonly pdf: Uint8Array;
  readonly hasMarkups: boolean;
  /** How many hidden markups are not in it. */
  readonly left: number;
  /** The fields whose signatures don't allow what was changed since. */
  readonly breaks: readonly string[];
  readonly lock: LockUpdate | null;
  readonly before?: Uint8Array;
}

/** What another page would do. */
export const WOULD_BREAK = "would break the signatures or usage rights that the file has";
const NOT_SAVED = "The drawing could not be saved";
const NOT_SIGNED = "Nothing was signed";
const OTHER_DRAWING = "Another drawing was opened, so nothing was signed";

/** Signs the drawing in front into a copy, and opens that. Gives null when all went well, else a sentence for the dialog. */
export async function sign(options: SigningChoices): Promise<string | null> {
  const drawing = frontDrawing();
  if (!drawing) return "Open a drawing first";
  if (!sessionAllows("saveCopy", drawing)) return "Saving a copy is not allowed in this session";
  signaturesStore.set({ busy: true });
  try {
    await ensureChecked();
    if (!(await agreesToOlder(drawing))) return NOT_SIGNED;
    if (frontDrawing() !== drawing) return OTHER_DRAWING;
    const isSigned = hasSignatures(drawing);
    if (isSigned && !(await agreesToHidden(drawing))) return NOT_SIGNED;
    if (frontDrawing() !== drawing) return OTHER_DRAWING;
    const appearance = appearanceFor(options, drawing);
    if (typeof appearance === "string") return appearance;
    const file = await inTurnOf(drawing, async () => {
      await drawing.writing;
      if (frontDrawing() !== drawing) return null;
      const isWhole = !isSigned || isSignedWithMarkups(drawing) || takesFromFile(drawing, options.target);
      return isWhole ? wholeFile(options.target, isSigned) : signedFile(drawing);
    });
    if (!file) return NOT_SAVED;
    if (!(await agreesToBreak(file.breaks, "Sign"))) return NOT_SIGNED;
    const copy = await signFile(drawing, file, { ...options, auditPage: options.auditPage && !isSigned }, appearance);
    if (typeof copy === "string") return copy;
    await finish(drawing, options, copy, file);
    return null;
  } catch (error) {
    return (error as Error | null)?.message || "The signature could not be made";
  } finally {
    signaturesStore.set({ busy: false });
  }
}

/** The next signed copy of a signed drawing has what was drawn since the opening only once its file has all of it, too. */
function isSignedWithMarkups(drawing: Drawing): boolean {
  return drawing.saves > 0 && !isUnsaved(drawing);
}

/** Whether the next signed copy of a signed drawing lacks what was drawn. */
export function leavesMarkupsOut(drawing: Drawing): boolean {
  return drawing.changes > 0 && !isSignedWithMarkups(drawing);
}

function becomesSignature(markup: Annotation, target: SignTarget): boolean {
  if (target.kind === "placed") return markup.id === target.id;
  return target.kind === "field" && isInField(markup, target.field);
}

/** Whether the file has the picture that becomes the signature: it would stand there twice. */
function takesFromFile(drawing: Drawing, target: SignTarget): boolean {
  return !isUnsaved(drawing) && drawing.store.all().some((markup) => becomesSignature(markup, target));
}

/** Two people who sign the same file get two copies, each without the other's signature. */
async function agreesToOlder({ name, token, seen }: Drawing): Promise<boolean> {
  const desktop = globalThis.window?.quorvelDesktop;
  if (!desktop || !token || !seen || !(await desktop.hasChanged(token, seen))) return true;
  const others = `${name} changed on disk since it was opened. What others saved in it, and who signed it there,`;
  return askAnyway("Sign", `${others} would be missing in your copy. To sign the file as it is now, open it again.`);
}

/** What was signed before stays whole, with its hidden markups. */
async function agreesToHidden(drawing: Drawing): Promise<boolean> {
  const isInCopy = (id: string) => !leavesMarkupsOut(drawing) || drawing.heldIds.has(id);
  const count = [...engineFor(drawing).hiddenMarkupIds(false)].filter(isInCopy).length;
  return count === 0 || askAnyway("Sign", `Others will find ${countText(count, "hidden markup")} in the signed copy.`);
}

/** When they could not be checked, the raw bytes have to tell. */
function hasSignatures(drawing: Drawing): boolean {
  const { signatures, error } = signaturesStore.get();
  return signatures.length > 0 || (error !== null && isSealed(drawing));
}

/** Something signed the file, if only to give it usage rights: another page would break that. */
export function isSealed({ disk, bytes }: Drawing): boolean {
  const file = disk?.plain ?? bytes;
  return file !== null && looksSigned(file);
}

/** Null for an invisible signature, and for a field without a picture of the person's: it has its own look. */
function appearanceFor({ target, seal }: SigningChoices, drawing: Drawing): SignatureAppearance | null | string {
  if (target.kind === "invisible") return null;
  if (target.kind === "field") {
    const page = signaturesStore.get().unsigned.find(({ field }) => field === target.field)?.page ?? 0;
    const graphic = pictureInField(drawing.store.all(), target.field, engineFor(drawing).readerSpace);
    if (!seal && !graphic) return null;
    return { page, rect: [0, 0, 0, 0], ...(graphic && { graphic }), ...(seal && { seal }) };
  }
  const placed = placedSignatures(drawing.store.all(), engineFor(drawing).readerSpace);
  const wanted = placed.find(({ id }) => id === target.id);
  if (!wanted) return "That signature is no longer on the sheet";
  const { seal: _, ...appearance } = wanted.appearance;
  return seal ? { ...appearance, seal: true } : appearance;
}

/**
 * The drawing with its markups, but for the one that becomes the signature. Its own file is left as it is. Hidden ones and
 * whatever was deleted stay out if nobody has signed them: the copy can't be cleaned of it afterwards.
 */
async function wholeFile(target: SignTarget, isSigned: boolean): Promise<UnsignedFile> {
  const adapter = engineInFront();
  const protection = adapter.protection();
  const picture = withoutPlaced(await adapter.takeSavePicture(), target);
  const left = isSigned ? 0 : leftOutIds(picture.markups, allMarkupsHidden(), picture.unseen).size;
  const { bytes, breaks } = await adapter.savePdfReport({ picture, hideMarkups: isSigned ? "all" : hideModeOfView() });
  if (!protection) return { pdf: bytes, hasMarkups: true, left, breaks, lock: null };
  const pdf = await decryptFile(bytes, protection);
  if (!pdf) throw new Error("The protected drawing could not be prepared for signing");
  const lock: LockUpdate = (signed) => updateEncryptedFile(bytes, pdf, signed, protection);
  return { pdf, hasMarkups: true, left, breaks, lock, before: bytes };
}

function withoutPlaced(picture: SavePicture, target: SignTarget): SavePicture {
  const left = new Set(picture.markups.filter((markup) => becomesSignature(markup, target)).map(({ id }) => id));
  const markups = picture.markups.filter(({ id, inReplyTo }) => {
    if (inReplyTo !== null && left.has(inReplyTo)) left.add(id);
    return !left.has(id);
  });
  return { ...picture, markups };
}

/** Unsaved markups stay out of a file that is signed already, so that its signatures stay valid. */
async function signedFile(drawing: Drawing): Promise<UnsignedFile | null> {
  const adapter = engineInFront();
  const update = await adapter.signedUpdate();
  const pdf = update?.bytes ?? (await adapter.readDocumentBytes());
  const unsealed = signaturesStore.get().seals.filter(({ field }) => field && update?.unsealed.includes(field));
  const breaks = [...(update?.breaks ?? []), ...unsealed.flatMap(({ field }) => field ?? [])];
  const before = adapter.signedBytes()?.bytes;
  const hasMarkups = !leavesMarkupsOut(drawing);
  return pdf && { pdf, hasMarkups, left: 0, breaks, lock: adapter.lockUpdate(), before };
}

/** What archives call themselves whose signatures may be seen. The others want no transparent pictures, or all of it tagged. */
const SEEN_IN = /^PDF\/A-[23][bu]$/;

/**
 * The file without the standards that it can't claim any more once it is signed, and their names. Presses take no signatures,
 * and archives only those that bring their fonts along, unless neither they nor an audit page are seen.
 */
async function withLastingClaims(
  { pdf, lock }: UnsignedFile,
  { target, auditPage }: SigningChoices,
  fonts: SignatureFontFiles | null,
): Promise<{ pdf: Uint8Array; lostStandards: readonly string[] }> {
  const { readClaims, withoutClaims } = await import("@quorvel/editing/pages/standards/fileClaims");
  const claims = await readClaims(bytesAsBlob(pdf));
  const isUnseen = !auditPage && target.kind === "invisible";
  const isKept = (standard: string) => (isUnseen ? standard.startsWith("PDF/A") : fonts && SEEN_IN.test(standard));
  const staysTrue = !claims || (!lock && claims.standards.every(isKept));
  return staysTrue ? { pdf, lostStandards: [] } : { pdf: await withoutClaims(pdf), lostStandards: claims.standards };
}

/** Null when they can't be fetched: the standard fonts do, but for some letters. */
async function signatureFonts(): Promise<SignatureFontFiles | null> {
  const load = pdfFontFetcher();
  const [plain, bold] = await Promise.all([400, 700].map((weight) => load?.(`LiberationSans-${weight}.ttf`)));
  return plain && bold ? { plain, bold } : null;
}

/** Such servers answer no browser by themselves. */
const NO_TIME_IN_BROWSER =
  'No time stamp server answered. Untick "Trusted time stamp", or set the relay in the Signatures panel.';

async function signFile(
  drawing: Drawing,
  file: UnsignedFile,
  options: SigningChoices,
  appearance: SignatureAppearance | null,
): Promise<SignedCopy | string> {
  const { lock, before } = file;
  const fonts = await signatureFonts();
  const { pdf, lostStandards } = await withLastingClaims(file, options, fonts);
  const { identity, target, reason, location, certify, validation, auditPage } = options;
  const timestampUrl = options.timestampUrl.trim();
  if (timestampUrl) rememberTsaUrl(timestampUrl);
  const request: SignRequest = {
    pdf,
    identity,
    field: target.kind === "field" ? target.field : null,
    appearance,
    ...{ reason, location, certify, timestampUrl, validation, auditPage },
    documentName: drawing.name || "drawing.pdf",
    ...(fonts && { fonts }),
    ...(lock && { encrypted: true, ...(before && { before }) }),
  };
  const result = await routeSignRequest(request, signaturesStore.get().relay || null, lock);
  if (!result.ok) return result.code === "timestamp" && !desktopSigns() ? NO_TIME_IN_BROWSER : result.error;
  const kept = await keepCopy(
    drawing,
    result.bytes,
    `${drawingBaseName(drawing.name)} (signed).pdf`,
    "pdf",
    file.left > 0,
  );
  return kept ? { ...kept, result, lostStandards } : "The copy was not saved.";
}

async function finish(
  drawing: Drawing,
  options: SigningChoices,
  copy: SignedCopy,
  { hasMarkups, left, breaks }: UnsignedFile,
): Promise<void> {
  const { result, name, token, seen, lostStandards } = copy;
  const { bytes, audit, validation } = result;
  if (options.auditRecord && audit) {
    const record = `${JSON.stringify(audit, null, 2)}\n`;
    downloadBlob(record, `${drawingBaseName(drawing.name)} (signed) audit.json`, "application/json", drawing);
  }
  closeSign();
  takeFromSheet(drawing, options.target);
  const opened = await openBytes(bytes, name, { token, seen });
  const kept = opened ? "Signed copy downloaded and opened." : "Signed copy downloaded.";
  const withoutMarkups = `Signed copy downloaded. Markups made since opening are not in it`;
  const keepsEarlier = breaks.length === 0 ? ", so earlier signatures stay valid" : "";
  const text = hasMarkups ? kept : `${withoutMarkups}${keepsEarlier}.`;
  const leftNote = left > 0 ? ` ${hiddenLeftOutText(left)}` : "";
  const lacksPage = options.auditPage && audit?.auditPage === null;
  const pageNote = lacksPage ? ` It has no audit trail page, which ${WOULD_BREAK}.` : "";
  const lostNote = lostStandards.length > 0 ? ` It is no longer ${lostStandards.join(" and ")}.` : "";
  const stamped = audit?.timestamp && ` Time stamped ${new Date(audit.timestamp.time).toLocaleString(dateLocale())}.`;
  const note = validationNote(validation);
  const isLacking = validation !== null && validation.missing.length + (validation.revoked?.length ?? 0) > 0;
  showToast(
    `${text}${leftNote}${lostNote}${pageNote}${stamped || ""}${note && ` ${note}`}`,
    isLacking ? "error" : "info",
  );
}

/** The signed copy shows the signature in its place. */
function takeFromSheet(drawing: Drawing, target: SignTarget): void {
  const { changes, store } = drawing;
  const pictures = store.all().filter((markup) => becomesSignature(markup, target));
  const isTaken = store.remove(pictures.map(({ id }) => id)).length > 0;
  if (isTaken && drawing.changes === changes) noteChange(drawing); // nobody follows a drawing that isn't shown
}
