import { atOnce, inPieces } from "@quorvel/core/atOnce";
import {
  attributeOf,
  childElements,
  childNamed,
  elementsInText,
  localName,
  makeElement,
  parseXml,
  serializeXml,
  textOf,
  type XmlElement,
  XmlError,
} from "@quorvel/core/guardedXml";
import { annotationRect } from "../geometry/bounds/markupBounds";
import type { Annotation } from "../model/markupRecord";
import { withLabelAlone } from "../model/operations/labelAndComment";
import { type ElementOptions, writeXfdfElement } from "./elements/writeElement";
import { withPrefixesOf } from "./reader/prefixes";
import type { XfdfReaderOptions } from "./reader/readerOptions";
import { XfdfReader } from "./reader/xfdfReader";
import { withNotedDecisions } from "./reviewNotes";

const XFDF_NAMESPACE = "http://ns.adobe.com/xfdf/";

/** The root element of XFDF documents. */
export function xfdfRoot(children: readonly XmlElement[]): XmlElement {
  return makeElement(
    "xfdf",
    [
      ["xmlns", XFDF_NAMESPACE],
      ["xml:space", "preserve"],
    ],
    children,
  );
}

export interface WriteXfdfOptions extends ElementOptions {
  /** Top-level elements to keep, as `readXfdf` gave them. */
  readonly other?: readonly XmlElement[];
  readonly fields?: XmlElement | null;
}

export function writeXfdf(
  markups: readonly Annotation[],
  { other = [], fields = null, measure }: WriteXfdfOptions = {},
): string {
  const isInfo = ({ name }: XmlElement) => localName(name) === "pdf-info";
  const annots = makeElement(
    "annots",
    [],
    markups.map((markup) => writeXfdfElement(markup, { measure })),
  );
  const root = xfdfRoot([
    ...other.filter(isInfo),
    ...(fields ? [fields] : []),
    annots,
    ...other.filter((element) => !isInfo(element)),
  ]);
  return serializeXml(root, { declaration: true });
}

/** The same text, with `pause` awaited after each markup. */
export async function writeXfdfInSlices(
  markups: readonly Annotation[],
  options: WriteXfdfOptions,
  pause: () => Promise<void>,
): Promise<string> {
  const texts: string[] = [];
  for (const markup of markups) {
    texts.push(serializeXml(writeXfdfElement(markup, options)));
    await pause();
  }
  return xfdfOfTexts(texts, options);
}

const NO_MARKUPS = "<annots/>";
export const MARKUPS_START = "<annots>";
export const MARKUPS_END = "</annots>";

/** The document around markups that are texts already. */
export function xfdfOfTexts(markupTexts: readonly string[], options: WriteXfdfOptions = {}): string {
  const [before, ...after] = writeXfdf([], options).split(NO_MARKUPS);
  return `${before}${MARKUPS_START}${markupTexts.join("")}${MARKUPS_END}${after.join(NO_MARKUPS)}`;
}

/** What stands behind the markups in a text that was written here. They may be thousands, and aren't read for it. */
export function elementsBehindMarkups(text: string): XmlElement[] {
  const end = text.includes(MARKUPS_END) ? MARKUPS_END : NO_MARKUPS;
  return elementsInText(text.slice(text.indexOf(end) + end.length, text.lastIndexOf("</")));
}

export interface XfdfContents {
  readonly annotations: readonly Annotation[];
  readonly fields: XmlElement | null;
  /** Every other top-level element. */
  readonly other: readonly XmlElement[];
}

/** Fails only with an `XmlError`, for a text that is no XFDF; everything else is a warning. */
export function readXfdf(text: string, options: XfdfReaderOptions = {}): XfdfContents {
  const contents = atOnce(readingSteps(parseRoot(text), options));
  return { ...contents, annotations: withNotedDecisions(contents.annotations).map(withLabelAlone) };
}

/** As `readXfdf`, of a root element without review notes, with `pause` awaited again and again. */
export function readXfdfTree(
  root: XmlElement,
  options: XfdfReaderOptions,
  pause: () => Promise<void>,
): Promise<XfdfContents> {
  return inPieces(readingSteps(root, options), pause);
}

/** Stops after each markup. */
function* readingSteps(root: XmlElement, options: XfdfReaderOptions): Generator<void, XfdfContents> {
  const info = childNamed(root, "pdf-info");
  // Other viewers name themselves in the namespace of that element.
  const producer = options.producer ?? (info && attributeOf(info, "xmlns")) ?? "";
  const reader = new XfdfReader({ ...options, producer });
  const seen = new Set<string>();
  const annotations: Annotation[] = [];
  const other: XmlElement[] = [];
  let fields: XmlElement | null = null;
  for (const element of childrenOf(root)) {
    const name = localName(element.name);
    if (name === "annots") {
      for (const markup of markupsIn(element, reader, seen)) {
        annotations.push(markup);
        yield;
      }
    } else if (name === "fields" && !fields) fields = element;
    else other.push(element);
  }
  return { annotations, fields, other };
}

function parseRoot(text: string): XmlElement {
  const root = parseXml(text);
  if (localName(root.name) !== "xfdf") throw new XmlError(`Not an XFDF document (root <${root.name}>)`);
  return root;
}

function childrenOf(parent: XmlElement): XmlElement[] {
  return childElements(parent).map((child) => withPrefixesOf(parent, child));
}

function* markupsIn(parent: XmlElement, reader: XfdfReader, seen: Set<string>): Generator<Annotation> {
  for (const element of childrenOf(parent)) {
    const read = reader.read(element);
    if (!read) continue;
    const markup = seen.has(read.id) ? renamed(read, element, reader) : read;
    seen.add(markup.id);
    yield markup;
  }
}

function renamed(markup: Annotation, { name: elementName }: XmlElement, reader: XfdfReader): Annotation {
  const { id } = markup;
  const copy = { ...markup, id: reader.newId() };
  const message = `Duplicate id "${id}" renamed to "${copy.id}"`;
  reader.warn({ code: "duplicate-id", message, elementName, id });
  // The arcs of a cloud can depend on the id.
  return { ...copy, rect: annotationRect(copy) };
}

/** A change of markups: the unit of the undo history and of live sessions. */
export interface XfdfCommands {
  readonly add: readonly Annotation[];
  readonly modify: readonly Annotation[];
  /** The page is -1 when it isn't known. */
  readonly delete: readonly { readonly id: string; readonly page: number }[];
}

export function writeXfdfCommands(commands: XfdfCommands): string {
  const elements = (markups: readonly Annotation[]) => markups.map((markup) => writeXfdfElement(markup));
  const deletions = commands.delete.map(({ id, page }) => makeElement("id", [["page", page >= 0 ? page : null]], [id]));
  const root = xfdfRoot([
    makeElement("add", [], elements(commands.add)),
    makeElement("modify", [], elements(commands.modify)),
    makeElement("delete", [], deletions),
  ]);
  return serializeXml(root, { declaration: true });
}

/** Fails as `readXfdf` does. */
export function readXfdfCommands(text: string): XfdfCommands {
  const commands = {
    add: [] as Annotation[],
    modify: [] as Annotation[],
    delete: [] as { id: string; page: number }[],
  };
  for (const element of childrenOf(parseRoot(text))) {
    const name = localName(element.name);
    if (name === "add" || name === "modify") {
      for (const markup of markupsIn(element, new XfdfReader(), new Set())) commands[name].push(markup);
    } else if (name === "delete") for (const deletion of readDeletions(element)) commands.delete.push(deletion);
  }
  return commands;
}

function readDeletions(element: XmlElement): { id: string; page: number }[] {
  return childElements(element)
    .filter(({ name }) => localName(name) === "id")
    .map((entry) => {
      const page = Number(attributeOf(entry, "page")?.trim() || -1);
      // Blanks at either end belong to the id, as in the markups' own elements.
      return { id: textOf(entry), page: Number.isSafeInteger(page) && page >= 0 ? page : -1 };
    })
    .filter(({ id }) => id.trim() !== "");
}

/** Null for an element that is no markup. */
export function readXfdfElement(element: XmlElement, options?: XfdfReaderOptions): Annotation | null {
  return new XfdfReader(options).read(element);
}
