/** What goes with the pages of a drawing when they join another file. */
import { groupBy } from "@quorvel/core/groupBy";
import { serializeXml, textOf, withAttribute, type XmlElement } from "@quorvel/core/guardedXml";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { refuseLosses } from "@quorvel/pdf/library/damagedObjects";
import {
  loadPdfAsIs,
  type PDFDict,
  type PDFDocument,
  PDFName,
  savePackedPdf,
  savePdfAsIs,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { columnValuesKey } from "../../model/dataKeys";
import { newId } from "../../model/markupRecord";
import { OWN_XFDF_KEY } from "../ownKeys";
import { textIn } from "../reading/entryValues";
import { type MarkupEntry, markupEntries, pageAnnotations } from "../reading/markupEntries";
import { otherElements } from "../reading/readPdfAnnotations";
import { xmlValue } from "../writtenEntries";
import { writeOtherElements } from "./drawingEntries";

export interface JoiningFile {
  /** The very bytes that were given when all ids in them were free. */
  readonly bytes: Uint8Array;
  /** What the file holds beside its markups, for its own pages. */
  readonly beside: readonly XmlElement[];
}

export interface JoiningOptions {
  /** The pages take the place of others: then runs and matchlines go on over them. */
  readonly replaces?: boolean;
  /** Whether a page of the file will be in the drawing. A matchline stays behind unless both its pages are. */
  readonly isThere?: (page: number) => boolean;
  /** Is given what the file holds beside its markups, if they have values in its columns. Gives the columns' new ids. */
  readonly columnIds?: (beside: readonly XmlElement[]) => ReadonlyMap<string, string>;
}

/**
 * A file whose markups have ids of their own, so that its pages can join a drawing that has, or had, the same ones: another
 * state of it, say. The ids that they have then are taken, too.
 */
export async function joiningFile(
  bytes: Uint8Array,
  taken: Set<string>,
  options: JoiningOptions = {},
): Promise<JoiningFile> {
  const document = await loadPdfAsIs(bytes);
  refuseLosses(document);
  const { beside, hasChanged } = prepareToJoin(document, taken, options);
  return { bytes: hasChanged ? await savePdfAsIs(document) : bytes, beside };
}

/** Takes away the markers that would lead to a page that isn't there. Gives their number. */
function removeLooseMatchlines(
  document: PDFDocument,
  beside: readonly XmlElement[],
  isThere: (page: number) => boolean,
): number {
  const element = beside.find(({ name }) => name === "quorvel-matchlines");
  const joins = parseJson(element ? textOf(element) : "");
  const loose = (Array.isArray(joins) ? joins : []).flatMap((join: unknown) => {
    const { id, from, to } = isPlainObject(join) ? join : {};
    return [from, to].every((page) => isThere(Number(page) - 1)) ? [] : [String(id)];
  });
  if (loose.length === 0) return 0;
  const isLoose = (text: string) => (text.match(SHARED_ID) ?? []).some((id) => loose.includes(id));
  const markers = markupEntries(document).filter(({ own }) => own && isLoose(serializeXml(own)));
  const pages = document.getPages();
  for (const [page, ofPage] of groupBy(markers, (marker) => marker.page)) {
    const gone = new Set(ofPage.map(({ annotation }) => annotation));
    const { node } = pages[page];
    const kept = pageAnnotations(node).filter((stored) => !gone.has(document.context.lookup(stored) as PDFDict));
    node.set(PDFName.of("Annots"), document.context.obj(kept));
  }
  return markers.length;
}

/** As `joiningFile`, for a file that is read already: its own objects change. */
export function prepareToJoin(
  document: PDFDocument,
  taken: Set<string>,
  { replaces = false, isThere = () => true, columnIds }: JoiningOptions = {},
): Pick<JoiningFile, "beside"> & { readonly hasChanged: boolean } {
  const beside = otherElements(document);
  if (document.isEncrypted) return { beside, hasChanged: false };
  const removed = replaces ? 0 : removeLooseMatchlines(document, beside, isThere);
  const entries = markupEntries(document);
  const hasValues = ({ page, own }: MarkupEntry) =>
    isThere(page) && own !== null && serializeXml(own).includes(columnValuesKey);
  const newColumns = (columnIds && entries.some(hasValues) && columnIds(beside)) || new Map<string, string>();
  return { beside, hasChanged: takeFreeIds(entries, taken, replaces, newColumns) || removed > 0 };
}

const USUAL_ID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g;
/** What tells the parts of a run, and the markers of a matchline: they share an id. */
const SHARED_ID = /(?<=quorvel[.-](?:run|matchline)"?[:=]")(?:run|j)-[0-9a-f]{8}/g;

/** What a markup keeps values by. */
const KEY = /"([\w-]+)":/g;

function takeFreeIds(
  entries: readonly MarkupEntry[],
  taken: Set<string>,
  keepsShared: boolean,
  newColumns: ReadonlyMap<string, string>,
): boolean {
  const renamed = entries.filter((entry) => !saysItsId(entry) || taken.has(entry.id));
  const newIds = new Map(renamed.map(({ id }) => [id, newId()]));
  for (const { annotation, id } of renamed) annotation.set(PDFName.of("NM"), textString(newIds.get(id)!));
  const copied = keepsShared ? [] : renamed.flatMap(({ own }) => (own && serializeXml(own).match(SHARED_ID)) ?? []);
  const newShared = new Map(copied.map((id) => [id, id.replace(/[^-]+$/, newId().slice(0, 8))]));
  const hasChanged = newIds.size + newColumns.size > 0;
  for (const { annotation, own, id } of hasChanged ? entries : []) {
    if (!own) continue;
    const name = newIds.get(id);
    const text = serializeXml(name ? withAttribute(own, "name", name) : own);
    // Markups name each other.
    const linked = text
      .replace(USUAL_ID, (known) => newIds.get(known) ?? known)
      .replace(SHARED_ID, (known) => newShared.get(known) ?? known)
      .replace(KEY, (known, column) => (newColumns.has(column) ? `"${newColumns.get(column)}":` : known));
    if (name || linked !== text) annotation.set(PDFName.of(OWN_XFDF_KEY), xmlValue(linked));
  }
  for (const { id } of entries) taken.add(newIds.get(id) ?? id);
  return hasChanged;
}

/** Other annotations are known by their place, which is another one in the drawing. */
function saysItsId({ annotation, own, id, givenId }: MarkupEntry): boolean {
  return id === givenId && (own !== null || textIn(annotation, "NM") === id);
}

/** Changes what a file holds beside its markups, where it holds something: a part of a drawing counts its pages anew. */
export async function withBeside(
  bytes: Uint8Array,
  change: (elements: readonly XmlElement[]) => readonly XmlElement[],
): Promise<Uint8Array> {
  const document = await loadPdfAsIs(bytes);
  const elements = otherElements(document);
  if (elements.length === 0) return bytes;
  writeOtherElements(document, change(elements));
  return savePackedPdf(document);
}
