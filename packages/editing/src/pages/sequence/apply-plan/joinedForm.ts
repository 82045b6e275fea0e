import { dictEntry, dictsEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { freeFieldName } from "@quorvel/pdf/files/page-copy/fieldMerge";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNull,
  PDFNumber,
  type PDFObject,
  type PDFPageLeaf,
  PDFRef,
  PDFStream,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, textEntry } from "../../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import type { ObjectCopier } from "../../frame/objectCopier";
import { withFieldsBelow } from "./copiedFields";
import { renameInActions, SCRIPT_TRIGGERS } from "./fieldActions";
import { freeFontNames, joinFonts, renameFonts } from "./formFonts";

const MAX_ANCESTORS = 32;
const NEEDS_APPEARANCES = PDFName.of("NeedAppearances");

/** What a form gives to those of its fields that don't say it themselves: the look of their texts and how these are aligned. */
const DEFAULTS: ReadonlyMap<PDFName, PDFObject | undefined> = new Map([
  [PDFName.of("DA"), undefined],
  [PDFName.of("Q"), PDFNumber.of(0)],
]);

/** The fields that came from one file, and what they had from its form. */
interface BroughtFields {
  readonly fields: readonly PDFRef[];
  readonly resources: PDFDict | null;
  readonly defaults: ReadonlyMap<PDFName, PDFObject>;
  /** Those that are calculated, in their order. */
  readonly calculated: readonly PDFRef[];
  readonly needsAppearances: boolean;
}

/**
 * Makes the fields of pages from other files fields of a document's form. Fields of the same name would share their values,
 * so those that come get new names.
 */
export class JoinedForm {
  readonly renamed: [name: string, former: string][] = [];
  /** Fonts of the forms and scripts of their fields, which are still read in the end. */
  readonly streamsInUse = new Set<PDFRef>();
  readonly #brought: BroughtFields[] = [];

  constructor(private readonly document: PDFDocument) {}

  /** `pages` are the copies of the file's pages. */
  add(file: PDFDocument, copier: ObjectCopier, pages: readonly PDFPageLeaf[]): void {
    const lines = pages.flatMap(fieldLines);
    if (lines.length === 0) return;
    const living = new Set(lines.flat());
    const form = dictEntry(file.catalog, "AcroForm") ?? file.context.obj({});
    const resources = dictEntry(form, "DR");
    const resourcesCopy = resources && copier.copy(resources);
    const fonts = resourcesCopy instanceof PDFDict ? dictEntry(resourcesCopy, "Font") : null;
    const scripts = [...living].flatMap((field) => scriptsOf(this.document.context.lookup(field, PDFDict)));
    for (const stream of [fonts, ...scripts].flatMap((object) => (object ? streamsBelow(object) : []))) {
      this.streamsInUse.add(stream);
    }
    const defaults = [...DEFAULTS.keys()].flatMap((key): [PDFName, PDFObject][] => {
      const value = form.lookup(key);
      return value && value !== PDFNull ? [[key, copier.copy(value)]] : [];
    });
    const calculated = (arrayEntry(form, "CO")?.asArray() ?? []).flatMap((field) => copier.copyMade(field) ?? []);
    this.#brought.push({
      fields: [...new Set(lines.map((line) => line.at(-1)!))],
      resources: resourcesCopy instanceof PDFDict ? resourcesCopy : null,
      defaults: new Map(defaults),
      calculated: calculated.filter((field) => living.has(field)),
      needsAppearances: needsAppearances(form),
    });
  }

  /** Puts the fields behind those that the document has by then. */
  async write(): Promise<void> {
    if (this.#brought.length === 0) return;
    const { catalog, context } = this.document;
    const form = dictEntry(catalog, "AcroForm") ?? context.obj({});
    const fields = listOf(form, "Fields");
    const own = fieldsOf(this.document, new Set(this.#brought.flatMap((brought) => brought.fields)));
    const sides = [{ fields: own, needsAppearances: needsAppearances(form) }];
    const names = new Set(own.flatMap((field) => textEntry(field, "T") ?? []));
    for (const brought of this.#brought) {
      const added = brought.fields.map((field) => context.lookup(field, PDFDict));
      if (sides.every((side) => side.fields.length === 0)) takeDefaults(form, brought);
      else keepDefaults(form, brought, added);
      this.renamed.push(...giveNames(added, names));
      for (const field of brought.fields) fields.push(field);
      if (brought.calculated.length > 0) for (const field of brought.calculated) listOf(form, "CO").push(field);
      sides.push({ fields: added, needsAppearances: brought.needsAppearances });
    }
    if (!dictEntry(catalog, "AcroForm")) catalog.set(PDFName.of("AcroForm"), context.register(form));
    await this.#settleLooks(
      form,
      sides.filter((side) => side.fields.length > 0),
    );
  }

  /** A form asks for new looks of all its fields or of none. Where only some need them, these get theirs here. */
  async #settleLooks(form: PDFDict, sides: readonly { fields: readonly PDFDict[]; needsAppearances: boolean }[]) {
    const inNeed = sides.filter((side) => side.needsAppearances);
    const isMixed = inNeed.length > 0 && inNeed.length < sides.length;
    const waiting = inNeed.flatMap(({ fields }) => fields);
    const areDrawn = isMixed && (await drawLooks(this.document, waiting));
    if (inNeed.length > 0 && !areDrawn) form.set(NEEDS_APPEARANCES, form.context.obj(true));
    else form.delete(NEEDS_APPEARANCES);
  }
}

/** Gives fields names that aren't used yet, also where others name them. Tells those that changed. */
function giveNames(fields: readonly PDFDict[], used: Set<string>): [name: string, former: string][] {
  const newNames = new Map<string, string>();
  for (const field of fields) {
    const name = textEntry(field, "T");
    if (name === null) continue;
    // Fields of one file that share a name go on sharing it.
    const newName = newNames.get(name) ?? freeFieldName(name, used);
    newNames.set(name, newName);
    used.add(newName);
    if (newName !== name) field.set(PDFName.of("T"), textString(newName));
  }
  renameInActions(fields, newNames);
  return [...newNames].flatMap(([former, name]) => (name === former ? [] : [[name, former]]));
}

/** A copy of a file whose fields have other names than those taken. */
export async function withFreeFieldNames(bytes: Uint8Array, taken: ReadonlySet<string>): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  giveNames(fieldsOf(document), new Set(taken));
  return savePdf(document);
}

/**
 * A copy of a file whose fields look the same in the form of any other: none waits for its readers to draw it, and no font
 * has a name that is taken there. Null when some can't be drawn.
 */
export async function withFormToShare(bytes: Uint8Array, takenFonts: ReadonlySet<string>): Promise<Uint8Array | null> {
  const document = await loadPdf(bytes);
  const form = dictEntry(document.catalog, "AcroForm");
  if (!form) return bytes;
  const fields = fieldsOf(document);
  if (needsAppearances(form) && !(await drawLooks(document, fields))) return null;
  form.delete(NEEDS_APPEARANCES);
  renameFonts([form, ...fields], freeFontNames(form, takenFonts));
  return savePdf(document);
}

/** Those that name other fields. */
function scriptsOf(field: PDFDict): PDFDict[] {
  const triggers = dictEntry(field, "AA");
  return SCRIPT_TRIGGERS.flatMap((trigger) => (triggers && dictEntry(triggers, trigger)) ?? []);
}

function streamsBelow(dictionary: PDFDict): PDFRef[] {
  const { context } = dictionary;
  const streams: PDFRef[] = [];
  const pending: PDFObject[] = [dictionary];
  const seen = new Set<PDFObject>();
  for (let value = pending.pop(); value; value = pending.pop()) {
    const object = context.lookup(value);
    if (!object || seen.has(object)) continue;
    seen.add(object);
    if (value instanceof PDFRef && object instanceof PDFStream) streams.push(value);
    const parts = object instanceof PDFStream ? object.dict : object;
    if (parts instanceof PDFDict) pending.push(...parts.values());
    else if (parts instanceof PDFArray) pending.push(...parts.asArray());
  }
  return streams;
}

/** For each place of a field on a page: itself and the fields above it, the topmost one last. */
function fieldLines(page: PDFPageLeaf): PDFRef[][] {
  const { context } = page;
  return (arrayEntry(page, "Annots")?.asArray() ?? []).flatMap((widget) => {
    const line = widget instanceof PDFRef ? [widget] : [];
    let field = context.lookup(widget);
    if (!(field instanceof PDFDict) || nameEntry(field, "Subtype") !== "Widget") return [];
    while (field instanceof PDFDict && line.length <= MAX_ANCESTORS) {
      const parent = field.get(PDFName.of("Parent"));
      field = context.lookup(parent);
      if (parent instanceof PDFRef && field instanceof PDFDict) line.push(parent);
    }
    return line.length > 0 ? [line] : [];
  });
}

/** The topmost fields of a document but for some. Many forms don't list all that are on the pages. */
function fieldsOf(document: PDFDocument, passedOver: ReadonlySet<PDFRef> = new Set()): PDFDict[] {
  const form = dictEntry(document.catalog, "AcroForm");
  const onPages = document.getPages().flatMap(({ node }) => fieldLines(node).map((line) => line.at(-1)!));
  const others = onPages.filter((field) => !passedOver.has(field));
  return [
    ...new Set([
      ...(form ? dictsEntry(form, "Fields") : []),
      ...others.map((field) => document.context.lookup(field, PDFDict)),
    ]),
  ];
}

/** False when some can't be drawn. */
async function drawLooks(document: PDFDocument, fields: readonly PDFDict[]): Promise<boolean> {
  // Few forms need what draws fields, and it is large.
  const { giveLooks } = await import("../../output/flatten/givenLooks");
  return giveLooks(document, widgetsBelow(fields));
}

function needsAppearances(form: PDFDict): boolean {
  return String(form.lookup(NEEDS_APPEARANCES)) === "true";
}

function widgetsBelow(fields: readonly PDFDict[]): PDFDict[] {
  return [...withFieldsBelow(fields)].filter((field) => nameEntry(field, "Subtype") === "Widget");
}

function listOf(form: PDFDict, key: string) {
  const list = arrayEntry(form, key) ?? form.context.obj([]);
  if (!arrayEntry(form, key)) form.set(PDFName.of(key), list);
  return list;
}

/** A form without fields becomes like that of the first ones. */
function takeDefaults(form: PDFDict, { resources, defaults }: BroughtFields): void {
  for (const key of DEFAULTS.keys()) form.delete(key);
  for (const [key, value] of defaults) form.set(key, value);
  // Its own, since fonts of other files are added to it.
  if (resources) form.set(PDFName.of("DR"), resources.clone());
}

/** What the fields had from their own form, and this one says otherwise, they say themselves from now on. */
function keepDefaults(form: PDFDict, { resources, defaults }: BroughtFields, fields: readonly PDFDict[]): void {
  const shared = (dictEntry(form, "DR") ?? form.context.obj({})).clone();
  const newNames = joinFonts(shared, resources);
  for (const [key, usual] of DEFAULTS) {
    const value = defaults.get(key) ?? usual;
    // The same name may stand for another font here.
    const isSame = newNames.size === 0 && String(value) === String(form.lookup(key) ?? usual);
    if (value === undefined || isSame) continue;
    for (const field of fields) if (!field.has(key)) field.set(key, value);
  }
  renameFonts(fields, newNames);
  form.set(PDFName.of("DR"), shared);
}
