import { appearanceStream } from "@quorvel/annotations/drawing/appearance-stream/appearanceStream";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AppearanceFonts } from "@quorvel/annotations/pdf/appearance-fonts/appearanceFonts";
import { appearanceResources } from "@quorvel/annotations/pdf/appearance-fonts/appearanceResources";
import type { FontFileLoader } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { FaceWriter } from "@quorvel/annotations/pdf/faceObjects";
import { userUnitOf } from "@quorvel/annotations/pdf/page-measures/rectilinear";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { declaredPdfA } from "@quorvel/editing/pages/standards/document-properties/xmp";
import {
  loadPdfAsIs,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
  savePdfAsIs,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { appendObjects, reserveNumbers } from "../../digital/update/objectsUpdate";
import { looksSigned } from "../../digital/verification/looksSigned";
import { hasFieldFlag } from "../fieldFlags";
import { embeddedFamilyOf } from "../fieldFonts";
import { HIDDEN } from "../model/formDesign";
import { type FieldValue, listOf, OFF } from "../model/formField";
import { hasLettersOf, haveSameLetters } from "../sameLetters";
import { type FieldContent, fieldLook } from "./fieldLook";
import { fieldStyle, toggleMark } from "./fieldStyle";
import {
  decodedText,
  type FileDict,
  type FileField,
  type FileWidget,
  fileFields,
  inherited,
  numberIn,
} from "./fileFields";
import { losesOtherForm } from "./otherForm";
import { ShownTexts } from "./shownText";

export interface FilledField {
  readonly value: FieldValue;
  /** As a text field shows it. */
  readonly display: string;
  /** Absent where the file tells. */
  readonly isHidden?: boolean;
}

export interface FilledFile {
  readonly bytes: Uint8Array;
  /** Fields that the file doesn't have. */
  readonly missing: readonly string[];
}

export interface FillOptions {
  readonly loadFont?: FontFileLoader | null;
  /** What other fields hold. Where their pictures show something else, as after other programs, they are drawn anew. */
  readonly held?: ReadonlyMap<string, FilledField>;
}

/**
 * Writes values into the form of a file, with the pictures that other programs show of them. The file itself stays as it
 * is, and an update follows it; only a file that can't be continued is written anew.
 */
export async function fillFields(
  bytes: Uint8Array,
  values: ReadonlyMap<string, FilledField>,
  { loadFont = null, held = new Map() }: FillOptions = {},
): Promise<FilledFile> {
  const isSigned = held.size > 0 && looksSigned(bytes); // new pictures would count as changes after signing
  if (values.size === 0 && (held.size === 0 || isSigned)) return { bytes, missing: [] };
  const objects = PdfObjects.open(bytes);
  // The library would write plain texts between encrypted ones, and nobody could read them again.
  if (objects.encrypted) throw new Error("The form of an encrypted file can't be filled in");
  const document = await loadPdfAsIs(bytes, objects);
  reserveNumbers(document, bytes);
  const writer = new FieldWriter(document);
  const fields = fileFields(document);
  const missing: string[] = [];
  for (const [name, filled] of values) {
    const found = fields.get(name) ?? [];
    if (found.length === 0) missing.push(name);
    for (const field of found) writer.fill(field, filled);
  }
  if (!isSigned) writer.drawOldOnes(fields, held, new Set(values.keys()));
  if (writer.isUnchanged) return { bytes, missing };
  await writer.drawLooks(loadFont);
  if (values.size > 0 && losesOtherForm(bytes, objects)) writer.dropOtherForm();
  return { bytes: await writtenFile(bytes, document, writer.changed), missing };
}

/** The file with the changed objects of a document that was loaded from it. */
export async function writtenFile(
  bytes: Uint8Array,
  document: PDFDocument,
  changed: ReadonlySet<PDFRef>,
): Promise<Uint8Array> {
  try {
    return await appendObjects(bytes, document, [...changed]);
  } catch (error) {
    if (looksSigned(bytes)) throw error; // written anew, its signatures would be broken
    return savePdfAsIs(document);
  }
}

interface WantedLook {
  readonly widget: FileWidget;
  /** In points of paper, like the items. Readers fit the picture into the field. */
  readonly rect: Rect;
  readonly items: readonly DrawingItem[];
  /** Of check boxes and radio buttons. */
  readonly state: string | null;
}

/** Writes values and the pictures of them into the fields of a document. */
export class FieldWriter {
  readonly changed = new Set<PDFRef>();
  readonly #looks: WantedLook[] = [];

  /** All letters have to be in the file, which the standard fonts aren't. */
  readonly isForKeeping: boolean;

  constructor(private readonly document: PDFDocument) {
    this.isForKeeping = declaredPdfA(document) !== null;
  }

  get isUnchanged(): boolean {
    return this.changed.size === 0 && this.#looks.length === 0;
  }

  fill(field: FileField, { value, display, isHidden }: FilledField): void {
    if (isHidden !== undefined) this.setHidden(field, isHidden);
    const type = this.#entry(field, "FT");
    const flags = this.#flagsOf(field);
    if (type === PDFName.of("Btn")) this.#fillToggle(field, listOf(value)[0] ?? OFF, flags);
    else if (type === PDFName.of("Ch")) this.#fillChoice(field, listOf(value), flags);
    else if (type === PDFName.of("Tx")) this.#fillText(field, listOf(value).join(""), display, flags);
  }

  /** Takes a field off the sheet, or brings it back. */
  setHidden({ widgets }: FileField, isHidden: boolean): void {
    for (const widget of widgets) {
      const flags = numberIn(widget.dict.lookup(PDFName.of("F"))) ?? 0;
      this.#set(widget, "F", this.document.context.obj(isHidden ? flags | HIDDEN : flags & ~HIDDEN));
    }
  }

  /** Gives a field a new picture of what it holds. */
  drawAnew(field: FileField): void {
    const type = this.#entry(field, "FT");
    const flags = this.#flagsOf(field);
    const value = this.#entry(field, "V");
    const texts = value instanceof PDFArray ? value.asArray().map((_, index) => value.lookup(index)) : [value];
    const held = texts.flatMap((text) => decodedText(text) ?? []);
    const actions = field.dict.lookup(PDFName.of("AA"));
    const isFormatted = actions instanceof PDFDict && actions.has(PDFName.of("F"));
    if (type === PDFName.of("Ch")) this.#drawAll(field, this.#choiceContent(field, held, flags));
    // Scripts that show a value otherwise aren't known here; the next fill draws it.
    else if (type === PDFName.of("Tx") && !(isFormatted && held.join(""))) this.#drawText(field, held.join(""), flags);
    else if (type === PDFName.of("Sig") && !value) this.#drawAll(field, { kind: "line", text: "" }); // archives ask for one
  }

  /** Draws the fields anew whose pictures show something else than they hold. */
  drawOldOnes(
    fields: ReadonlyMap<string, readonly FileField[]>,
    held: ReadonlyMap<string, FilledField>,
    done: ReadonlySet<string>,
  ): void {
    if (held.size === 0) return;
    const texts = new ShownTexts(this.document);
    const form = this.document.catalog.lookup(PDFName.of("AcroForm"));
    const areAllOld = form instanceof PDFDict && String(form.lookup(PDFName.of("NeedAppearances"))) === "true";
    let isWhole = true;
    for (const [name, found] of fields) {
      const filled = held.get(name);
      for (const field of done.has(name) ? [] : found) {
        this.#tieWidgets(field);
        if (filled) this.#drawIfOld(field, filled, texts, areAllOld);
        else if (this.#entry(field, "V") && this.#entry(field, "FT") !== PDFName.of("Sig")) isWhole = false;
      }
    }
    if (areAllOld && isWhole) this.#changeForm((dict) => dict.delete(PDFName.of("NeedAppearances")));
  }

  #drawIfOld(field: FileField, filled: FilledField, texts: ShownTexts, isOld: boolean): void {
    if (!this.#entry(field, "V")) return;
    const type = this.#entry(field, "FT");
    const flags = this.#flagsOf(field);
    const shows = (text: string) =>
      field.widgets.every((widget) => {
        const shown = texts.of(widget);
        return shown === null || haveSameLetters(shown, text);
      });
    if (type === PDFName.of("Tx") && !hasFieldFlag(flags, "password")) {
      if (!shows(filled.display)) this.#drawText(field, filled.display, flags);
    } else if (type === PDFName.of("Ch")) {
      const content = this.#choiceContent(field, listOf(filled.value), flags);
      if (content.kind === "line" ? !shows(content.text) : isOld || !this.#marksChosen(field, content, texts)) {
        this.#drawAll(field, content);
      }
    } else if (type === PDFName.of("Btn")) this.#switchToggle(field, listOf(filled.value)[0] ?? OFF);
  }

  /** A list may have no room for all that are chosen. */
  #marksChosen({ widgets }: FileField, content: FieldContent, texts: ShownTexts): boolean {
    const options = content.kind === "list" ? content.options : [];
    const chosen = options.flatMap(({ text, isChosen }) => (isChosen ? [text] : []));
    return widgets.every((widget) => {
      const marked = texts.markedIn(widget);
      if (!marked) return true;
      if (marked.length === 0) return chosen.length === 0;
      return marked.every((text) => chosen.some((one) => hasLettersOf(one, text)));
    });
  }

  /** Some programs cut the places of a field off from it when they fill it in: then others don't show them. */
  #tieWidgets(field: FileField): void {
    if (this.document.context.lookup(field.owner) !== field.dict) return;
    for (const widget of field.widgets) {
      if (widget.dict !== field.dict && !widget.dict.has(PDFName.of("Parent")))
        this.#set(widget, "Parent", field.owner);
    }
  }

  #flagsOf(field: FileField): number {
    return numberIn(this.#entry(field, "Ff")) ?? 0;
  }

  #fillText(field: FileField, value: string, display: string, flags: number): void {
    // Such a text must never be stored.
    if (hasFieldFlag(flags, "password")) return;
    this.#set(field, "V", textString(value));
    field.dict.delete(PDFName.of("RV"));
    this.#drawText(field, display, flags);
  }

  #drawText(field: FileField, display: string, flags: number): void {
    const cells = hasFieldFlag(flags, "comb") ? (numberIn(this.#entry(field, "MaxLen")) ?? 0) : 0;
    const kind = hasFieldFlag(flags, "multiline") ? "lines" : "line";
    const content: FieldContent = cells > 0 ? { kind: "comb", text: display, cells } : { kind, text: display };
    this.#drawAll(field, content);
  }

  #drawAll(field: FileField, content: FieldContent): void {
    for (const widget of field.widgets) this.#draw(widget, content);
  }

  #fillChoice(field: FileField, chosen: readonly string[], flags: number): void {
    const options = this.#optionsOf(field);
    const texts = chosen.map(textString);
    this.#set(field, "V", texts.length > 1 ? this.document.context.obj(texts) : (texts[0] ?? textString("")));
    const places = chosen.map((value) => options.findIndex((option) => option.value === value));
    // Where one choice is all there is, the next program may fill in another and leave its place as it was.
    if (hasFieldFlag(flags, "multiSelect") && places.length > 0 && places.every((place) => place >= 0)) {
      this.#set(field, "I", this.document.context.obj(places.sort((a, b) => a - b)));
    } else field.dict.delete(PDFName.of("I"));
    this.#drawAll(field, this.#choiceContent(field, chosen, flags));
  }

  #choiceContent(field: FileField, chosen: readonly string[], flags: number): FieldContent {
    const options = this.#optionsOf(field);
    const isChosen = ({ value }: Option) => chosen.includes(value);
    const text = chosen.map((value) => options.find((option) => option.value === value)?.text ?? value).join(", ");
    return hasFieldFlag(flags, "combo")
      ? { kind: "line", text }
      : { kind: "list", options: options.map((option) => ({ text: option.text, isChosen: isChosen(option) })) };
  }

  #optionsOf(field: FileField): Option[] {
    const options = this.#entry(field, "Opt");
    if (!(options instanceof PDFArray)) return [];
    return options.asArray().map((_, index) => {
      const option = options.lookup(index);
      const [value, text] = option instanceof PDFArray ? [option.lookup(0), option.lookup(1)] : [option, option];
      return { value: decodedText(value) ?? "", text: decodedText(text) ?? "" };
    });
  }

  #fillToggle(field: FileField, state: string, flags: number): void {
    let name = PDFName.of(state);
    for (const widget of field.widgets) {
      const states = statesOf(widget);
      const own = states.find((known) => isNamed(known, state));
      const isOn = state !== OFF && (own !== undefined || (states.length === 0 && field.widgets.length === 1));
      if (own) name = own;
      this.#set(widget, "AS", isOn ? name : PDFName.of(OFF));
      if (states.length > 0) continue;
      this.drawToggle(widget, isOn ? state : "Yes", hasFieldFlag(flags, "radio"));
    }
    this.#set(field, "V", name);
  }

  /** Has the pictures shown of the state that the field is in, where it has them. */
  #switchToggle(field: FileField, state: string): void {
    const own = field.widgets.map((widget) => statesOf(widget).find((known) => isNamed(known, state)));
    if (state !== OFF && !own.some(Boolean)) return;
    for (const [index, widget] of field.widgets.entries()) {
      const shown = own[index] ?? PDFName.of(OFF);
      const isShown = (widget.dict.lookup(PDFName.of("AS")) ?? PDFName.of(OFF)) === shown;
      if (!isShown && statesOf(widget).length > 0) this.#set(widget, "AS", shown);
    }
  }

  /** Gives a check box or radio button its two pictures. */
  drawToggle(widget: FileWidget, state: string, isRadio: boolean): void {
    const mark = toggleMark(widget, isRadio);
    this.#draw(widget, { kind: "mark", mark, isOn: true }, state);
    this.#draw(widget, { kind: "mark", mark, isOn: false }, OFF);
  }

  #entry(field: FileDict, key: string): PDFObject | undefined {
    return inherited(this.document, field, key);
  }

  #set({ dict, owner }: FileDict, key: string, value: PDFObject): void {
    dict.set(PDFName.of(key), value);
    this.changed.add(owner);
  }

  #draw(widget: FileWidget, content: FieldContent, state: string | null = null): void {
    const userUnit = widget.page === null ? 1 : userUnitOf(this.document.getPage(widget.page).node);
    const style = fieldStyle(this.document, widget, userUnit);
    if (!style) return;
    const { rect, font } = style;
    const family = this.isForKeeping ? embeddedFamilyOf(font.family) : font.family;
    this.#looks.push({ widget, rect, items: fieldLook({ ...style, font: { ...font, family } }, content), state });
  }

  /** Writes the pictures, which share their fonts. */
  async drawLooks(loadFont: FontFileLoader | null): Promise<void> {
    const { context } = this.document;
    const drawn = this.#looks.map((look) => ({ look, markup: drawnAs(look) }));
    const markups = drawn.map(({ markup }) => markup);
    const fonts = await AppearanceFonts.for(markups, loadFont);
    const faces = new FaceWriter(context);
    const before = context.largestObjectNumber;
    for (const { look, markup } of drawn) {
      const { content, resources } = appearanceStream(markup, { fonts });
      const { x1, y1, x2, y2 } = look.rect;
      const stream = context.flateStream(look.state === null ? `/Tx BMC\n${content}\nEMC` : content, {
        Type: "XObject",
        Subtype: "Form",
        BBox: [x1, y1, x2, y2],
        Resources: (await appearanceResources(this.document, resources, faces.refOf)) ?? {},
      });
      this.#setLook(look, context.register(stream));
    }
    faces.write();
    for (const [ref] of context.enumerateIndirectObjects()) if (ref.objectNumber > before) this.changed.add(ref);
  }

  #setLook({ widget, state }: WantedLook, stream: PDFRef): void {
    const { context } = this.document;
    if (state === null) {
      this.#set(widget, "AP", context.obj({ N: stream }));
      return;
    }
    const looks = widget.dict.lookup(PDFName.of("AP"));
    const normal = looks instanceof PDFDict ? looks.lookup(PDFName.of("N")) : undefined;
    const states = normal instanceof PDFDict ? normal : context.obj({});
    states.set(PDFName.of(state), stream);
    this.#set(widget, "AP", context.obj({ N: states }));
  }

  /** A second description of the form, which some programs read first, and which would go on showing the old values. */
  dropOtherForm(): void {
    this.#changeForm((form) => form.delete(PDFName.of("XFA")));
  }

  #changeForm(change: (form: PDFDict) => boolean): void {
    const { catalog, context } = this.document;
    const form = catalog.lookup(PDFName.of("AcroForm"));
    const reference = catalog.get(PDFName.of("AcroForm"));
    const owner = reference instanceof PDFRef ? reference : context.trailerInfo.Root;
    if (!(form instanceof PDFDict) || !change(form) || !(owner instanceof PDFRef)) return;
    this.changed.add(owner);
  }
}

interface Option {
  readonly value: string;
  readonly text: string;
}

function drawnAs({ rect, items }: WantedLook) {
  return { ...createAnnotation("square", { page: 0, box: rect, rotation: 0 }), displayItems: items };
}

/** The states in which a check box or radio button is on; none where the file has no pictures of it. */
function statesOf({ dict }: FileWidget): PDFName[] {
  const looks = dict.lookup(PDFName.of("AP"));
  const normal = looks instanceof PDFDict ? looks.lookup(PDFName.of("N")) : undefined;
  return normal instanceof PDFDict ? normal.keys().filter((key) => key !== PDFName.of(OFF)) : [];
}

/** Readers take the bytes of a name for Latin or for Unicode letters. */
function isNamed(name: PDFName, text: string): boolean {
  const bytes = name.asBytes();
  return name.decodeText() === text || String.fromCharCode(...bytes) === text;
}
