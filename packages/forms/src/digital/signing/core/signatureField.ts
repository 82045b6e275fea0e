/*
 * Finds or makes the signature field for a signing run and then draws what its widget shows.
 * `fieldToSign` comes first and gives back a field and a widget; `dressWidget` takes that widget
 * later, once the signer's name and time are known. Both record their edits in the same
 * `UpdatedObjects`, under a place that pairs a dictionary with the object holding it. A wish that
 * can't be met ends in a `SignError`.
 */
import { SEAL_KEY } from "@quorvel/annotations/pdf/ownKeys";
import { numbers } from "@quorvel/annotations/pdf/writtenEntries";
import type { SignatureAppearance } from "@quorvel/core/bridge/signing";
import type { PageRotation } from "@quorvel/core/geometry/geometry";
import { writtenRotation } from "@quorvel/core/geometry/page";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import {
  PDFArray,
  PDFBool,
  PDFDict,
  PDFName,
  PDFNumber,
  type PDFPage,
  PDFRef,
  PDFStream,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { sheetHash } from "../../update/sheetHash";
import { LOCKED } from "../../verification/revisions/scanSignatures";
import { sealLines, signerLines } from "../appearance/signatureLines";
import { emptyLook, type LookSize, legibleRoom, pictureLook, textLook } from "../appearance/signatureLook";
import type { SignaturePen } from "../appearance/signaturePen";
import type { DictionaryPlace, UpdatedObjects } from "./documentChanges";
import { findSignatureField, formFields, widgetsOf } from "./formFields";
import { SignError } from "./signError";

/** Annotation flags: printed and locked. */
const PRINTED = 4;
const PRINTED_AND_LOCKED = PRINTED | LOCKED;
/**
 * Two bits of the form's SigFlags entry: 1 for signatures that exist, 2 for a file that may only
 * be appended to.
 */
const SIGNATURES_EXIST_AND_APPEND_ONLY = 3;
/** They only frame what a picture shows. */
const DRAW_NOTHING: ReadonlySet<string> = new Set(["BMC", "BDC", "EMC", "q", "Q"]);

/** A field that is about to be signed, and where it shows. */
export interface FieldToSign {
  readonly name: string;
  readonly field: DictionaryPlace;
  /**
   * The same place as `field` when the field is new, because one dictionary then serves as both.
   */
  readonly widget: DictionaryPlace;
}

/**
 * Page and rectangle of the appearance count only for a new field; an existing one stays where it
 * is.
 */
export interface FieldWishes {
  /** The full name of an existing field; a new one is made without it. */
  readonly field?: string;
  readonly newFieldName?: string;
  readonly appearance?: SignatureAppearance;
}

/** Finds the field to sign, or makes it. */
export async function fieldToSign(changes: UpdatedObjects, wishes: FieldWishes): Promise<FieldToSign> {
  const form = formOf(changes);
  const fields = form.dict.lookup(PDFName.of("Fields"));
  const found =
    wishes.field === undefined ? newField(changes, form, wishes) : existingField(fields, wishes.field, wishes);
  if (wishes.appearance?.seal) await markSeal(changes, found.widget);
  return found;
}

/** The document's form, made if it has none. */
function formOf(changes: UpdatedObjects): DictionaryPlace {
  const { catalog, context } = changes.document;
  const root = context.trailerInfo.Root;
  // Edits to the catalog are recorded under its object, so a direct dictionary in the trailer
  // won't do.
  if (!(root instanceof PDFRef)) throw new SignError("This PDF's end section could not be read", "field");
  const catalogPlace = { dict: catalog, object: root };
  const value = catalog.get(PDFName.of("AcroForm"));
  const found = catalog.lookup(PDFName.of("AcroForm"));
  // A form written straight into the catalog has no object of its own, so its edits count as edits
  // of the catalog's object. The cast holds only after the check that follows.
  let form = { dict: found as PDFDict, object: value instanceof PDFRef ? value : root };
  if (!(found instanceof PDFDict)) {
    const dict = context.obj({ Fields: [] });
    form = { dict, object: context.register(dict) };
    changes.set(catalogPlace, "AcroForm", form.object);
  }
  const flags = form.dict.lookup(PDFName.of("SigFlags"));
  const isSet = flags instanceof PDFNumber && flags.asNumber() === SIGNATURES_EXIST_AND_APPEND_ONLY;
  if (!isSet) changes.set(form, "SigFlags", PDFNumber.of(SIGNATURES_EXIST_AND_APPEND_ONLY));
  return form;
}

function existingField(
  fields: Parameters<typeof formFields>[0],
  name: string,
  { appearance }: FieldWishes,
): FieldToSign {
  const field = findSignatureField(fields, name);
  if (!field) throw new SignError(`There is no signature field "${name}"`, "field");
  // An entry V holds the signature itself. The code "signed" lets callers tell this case from a
  // field that is missing.
  if (field.dict.lookup(PDFName.of("V"))) throw new SignError(`"${name}" is already signed`, "signed");
  const widgets = widgetsOf(field);
  const widget = widgets[0]!;
  // The seal's mark goes on one widget only, so the others would show the field without it.
  if (appearance?.seal && widgets.length > 1) {
    throw new SignError(`"${name}" has more than one widget, so it cannot take a seal`, "field");
  }
  if (appearance?.seal && widget.dict.lookup(PDFName.of(SEAL_KEY)) === PDFBool.True) {
    throw new SignError(`"${name}" already holds a seal`, "field");
  }
  return { name, field, widget };
}

/**
 * Builds one dictionary that is field and widget at once, then lists it twice: in the form's
 * Fields and in the page's Annots.
 */
function newField(
  changes: UpdatedObjects,
  form: DictionaryPlace,
  { newFieldName, appearance }: FieldWishes,
): FieldToSign {
  const { context } = changes.document;
  const index = appearance?.page ?? 0;
  const pages = changes.document.getPages();
  const page = pages[index];
  // Pages count from 0 in the wish and from 1 in the message: index 4 gives "no page 5".
  if (!page) {
    throw new SignError(pages.length === 0 ? "This PDF has no pages" : `This PDF has no page ${index + 1}`, "field");
  }
  const name = unusedName(form, newFieldName?.trim() ?? "");
  // Without an appearance the rectangle has no area, which `lookSize` later reports as null, so
  // the widget gets an empty look.
  const [x1, y1, x2, y2] = numbers(appearance?.rect ?? [0, 0, 0, 0]) as [number, number, number, number];
  // The corners may come in any order: [90, 90, 70, 70] is written as [70, 70, 90, 90].
  const dict = context.obj({
    Type: "Annot",
    Subtype: "Widget",
    FT: "Sig",
    F: PRINTED_AND_LOCKED,
    Rect: [Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2)],
    P: page.ref,
    T: textString(name),
  });
  const place = { dict, object: context.register(dict) };
  changes.append(form, "Fields", place.object);
  changes.append({ dict: page.node, object: page.ref }, "Annots", place.object);
  return { name, field: place, widget: place };
}

/** "Signature1", or the wished name, with the first number behind it that makes it unused. */
function unusedName(form: DictionaryPlace, wished: string): string {
  const used = new Set(Array.from(formFields(form.dict.lookup(PDFName.of("Fields"))), ({ name }) => name));
  let name = wished || "Signature1";
  // Without a wish the base is "Signature", so a taken "Signature1" leads to "Signature2" and not
  // "Signature12". A wished "owner" that is taken becomes "owner2".
  for (let number = 2; used.has(name); number++) name = `${wished || "Signature"}${number}`;
  return name;
}

/** A seal remembers what its page showed. */
async function markSeal(changes: UpdatedObjects, widget: DictionaryPlace): Promise<void> {
  const { document } = changes;
  // A widget that no page claims gives -1 here and is counted as being on the first page.
  const page = Math.max(0, document.getPages().indexOf(pageOf(changes, widget)!));
  changes.set(widget, SEAL_KEY, PDFBool.True);
  changes.set(widget, "QVSealPage", PDFNumber.of(page));
  changes.set(widget, "QVSealSheet", textString(await sheetHash(document, page)));
}

function pageOf({ document }: UpdatedObjects, { dict, object }: DictionaryPlace): PDFPage | undefined {
  const pages = document.getPages();
  // Read without following the reference, because it is compared with the pages' own references.
  // If it is missing or names no page, the page whose Annots list the widget is taken.
  const named = dict.get(PDFName.of("P"));
  const listsWidget = ({ node }: PDFPage) => {
    const annotations = node.lookup(PDFName.of("Annots"));
    return annotations instanceof PDFArray && annotations.asArray().includes(object);
  };
  return pages.find(({ ref }) => ref === named) ?? pages.find(listsWidget);
}

/** Who signs, for the text of a signature. */
export interface SignerText {
  readonly name: string;
  readonly time: number;
  readonly reason?: string;
}

/** Gives the widget the look of the signature. */
export async function dressWidget(
  changes: UpdatedObjects,
  pen: SignaturePen,
  widget: DictionaryPlace,
  appearance: SignatureAppearance | undefined,
  { name, time, reason }: SignerText,
): Promise<void> {
  const { document } = changes;
  const room = lookSize(widget.dict, pageOf(changes, widget), appearance?.turn);
  const flags = widget.dict.lookup(PDFName.of("F"));
  // A widget without flags counts as printed but not locked, so it isn't taken for a former
  // signer's.
  const old = flags instanceof PDFNumber ? flags.asNumber() : PRINTED;
  // Signing locks a widget. Files that were combined, or taken apart, show signers there whose signatures are gone.
  const showsFormerSigner = (old & LOCKED) !== 0;
  // A picture of the field's own survives only if no appearance is wished, the widget wasn't
  // locked and the picture draws something.
  if (appearance || showsFormerSigner || !showsSomething(widget.dict)) {
    const lines = appearance?.lines ?? (appearance?.seal ? sealLines(name, time) : signerLines(name, time, reason));
    // A turn that was asked for is kept as it is; only without one may `legibleRoom` choose the
    // room by the lines.
    const size = room && appearance?.turn === undefined ? legibleRoom(pen, room, lines) : room;
    const look = !size
      ? emptyLook(document)
      : appearance
        ? await pictureLook(pen, size, appearance.graphic, lines)
        : textLook(pen, size, lines);
    changes.set(widget, "AP", document.context.obj({ N: look }));
  }
  // Other flags stay set: 4 becomes 132. This has to follow the check for a former signer, which
  // depends on the old value.
  changes.set(widget, "F", PDFNumber.of(old | PRINTED_AND_LOCKED));
}

/** Form editors give empty fields a picture without anything on it, and a signature must not be as invisible. */
function showsSomething(widget: PDFDict): boolean {
  const looks = widget.lookup(PDFName.of("AP"));
  const look = looks instanceof PDFDict ? looks.lookup(PDFName.of("N")) : undefined;
  // No look at all means nothing is shown. One that isn't a stream, such as a dictionary of
  // states, counts as something.
  if (!(look instanceof PDFStream)) return look !== undefined;
  const content = readStreamBytes(look);
  // Content that can't be read counts as shown, so it isn't replaced. "/Tx BMC EMC" draws nothing,
  // while "0 0 9 9 re f" does.
  return content === null || parseContentStream(content).some(({ op }) => !DRAW_NOTHING.has(op));
}

/** In points of paper. Null for a widget that can't be seen. */
function lookSize(widget: PDFDict, page: PDFPage | undefined, turn?: PageRotation): LookSize | null {
  const rect = widget.lookup(PDFName.of("Rect"));
  const sides = rect instanceof PDFArray ? rect.asArray().map((_, i) => rect.lookup(i)) : [];
  const [x1, y1, x2, y2] = sides.map((side) => (side instanceof PDFNumber ? side.asNumber() : 0));
  const unit = page?.node.lookup(PDFName.of("UserUnit"));
  // With a UserUnit of 2, a rectangle 80 units wide takes 160 points of paper.
  const scale = unit instanceof PDFNumber && unit.asNumber() > 0 ? unit.asNumber() : 1;
  const width = scale * Math.abs((x2 ?? 0) - (x1 ?? 0));
  const height = scale * Math.abs((y2 ?? 0) - (y1 ?? 0));
  if (width <= 1 || height <= 1) return null;
  const turned = turn ?? writtenRotation(page?.getRotation().angle);
  // At 90 and 270 degrees the sides swap: 30 by 80 on a page turned by 90 is seen as 80 by 30.
  return turned % 180 === 90 ? { width: height, height: width, turned } : { width, height, turned };
}
