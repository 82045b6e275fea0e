/** What goes with the pages of a drawing when they join another file. */
import { serializeXml, withAttribute, type XmlElement } from "@quorvel/core/guardedXml";
import { refuseLosses } from "@quorvel/pdf/library/damagedObjects";
import {
  loadPdfAsIs,
  type PDFDocument,
  PDFName,
  savePackedPdf,
  savePdfAsIs,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { newId } from "../../model/markupRecord";
import { OWN_XFDF_KEY } from "../ownKeys";
import { textIn } from "../reading/entryValues";
import { type MarkupEntry, markupEntries } from "../reading/markupEntries";
import { otherElements } from "../reading/readPdfAnnotations";
import { xmlValue } from "../writtenEntries";
import { writeOtherElements } from "./drawingEntries";

export interface JoiningFile {
  /** The very bytes that were given when all ids in them were free. */
  readonly bytes: Uint8Array;
  /** What the file holds beside its markups, for its own pages. */
  readonly beside: readonly XmlElement[];
}

/**
 * A file whose markups have ids of their own, so that its pages can join a drawing that has, or had, the same ones: another
 * state of it, say. The ids that they have then are taken, too. `replaces` tells that its pages take the place of others:
 * then runs and matchlines go on over them.
 */
export async function joiningFile(bytes: Uint8Array, taken: Set<string>, replaces = false): Promise<JoiningFile> {
  const document = await loadPdfAsIs(bytes);
  refuseLosses(document);
  const { beside, hasChanged } = prepareToJoin(document, taken, replaces);
  return { bytes: hasChanged ? await savePdfAsIs(document) : bytes, beside };
}

/** As `joiningFile`, for a file that is read already: its own objects change. */
export function prepareToJoin(
  document: PDFDocument,
  taken: Set<string>,
  replaces = false,
): Pick<JoiningFile, "beside"> & { readonly hasChanged: boolean } {
  const beside = otherElements(document);
  return { beside, hasChanged: !document.isEncrypted && takeFreeIds(document, taken, replaces) };
}

const USUAL_ID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g;
/** What tells the parts of a run, and the markers of a matchline: they share an id. */
const SHARED_ID = /(?<=quorvel[.-](?:run|matchline)"?[:=]")(?:run|j)-[0-9a-f]{8}/g;

function takeFreeIds(document: PDFDocument, taken: Set<string>, keepsShared: boolean): boolean {
  const entries = markupEntries(document);
  const renamed = entries.filter((entry) => !saysItsId(entry) || taken.has(entry.id));
  const newIds = new Map(renamed.map(({ id }) => [id, newId()]));
  for (const { annotation, id } of renamed) annotation.set(PDFName.of("NM"), textString(newIds.get(id)!));
  const copied = keepsShared ? [] : renamed.flatMap(({ own }) => (own && serializeXml(own).match(SHARED_ID)) ?? []);
  const newShared = new Map(copied.map((id) => [id, id.replace(/[^-]+$/, newId().slice(0, 8))]));
  for (const { annotation, own, id } of newIds.size > 0 ? entries : []) {
    if (!own) continue;
    const name = newIds.get(id);
    const text = serializeXml(name ? withAttribute(own, "name", name) : own);
    // Markups name each other.
    const linked = text
      .replace(USUAL_ID, (known) => newIds.get(known) ?? known)
      .replace(SHARED_ID, (known) => newShared.get(known) ?? known);
    if (name || linked !== text) annotation.set(PDFName.of(OWN_XFDF_KEY), xmlValue(linked));
  }
  for (const { id } of entries) taken.add(newIds.get(id) ?? id);
  return newIds.size > 0;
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
