/*
 * Completes file specifications and ties them to the catalog. A walk over the document's
 * dictionaries picks those with an EF entry, fills in the entries they lack, and collects their
 * references. References from the EmbeddedFiles name tree join the same set, which is then merged
 * into the catalog's AF array. Values that are already present are kept.
 */
import { dictEntry, entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  type PDFDict,
  type PDFDocument,
  PDFName,
  PDFRef,
  PDFStream,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { forEachDictionary } from "../../content/streams/dictionaryWalk";
import { arrayEntry, nameObject, textEntry } from "../../frame/dictionaryEntries";
import { flattenNameTree } from "../../navigation/destinations/nameTree";
import type { Fixes } from "./fixes";

const UNKNOWN_KIND = nameObject("application/octet-stream");

/** Says of each attached file what it is, and lists them all as belonging to the document. */
export function describeAttachments(document: PDFDocument, fixes: Fixes): void {
  const { catalog, context } = document;
  const attached = new Set<PDFRef>();
  forEachDictionary(document, (dict, ref) => {
    const files = dictEntry(dict, "EF");
    if (!files) return;
    describe(dict, files);
    fixes.note("Attachments described");
    // A specification written directly inside another dictionary has no reference, so it is
    // described but can't be listed.
    if (ref) attached.add(ref);
  });
  const names = dictEntry(catalog, "Names");
  const { entries } = flattenNameTree(names && dictEntry(names, "EmbeddedFiles"));
  for (const { value } of entries) if (value instanceof PDFRef) attached.add(value);
  if (attached.size === 0) return;
  const list = arrayEntry(catalog, "AF") ?? context.obj([]);
  // An array the catalog already had is extended in place, so its order stays and a second run
  // adds no duplicates.
  for (const ref of attached) if (!list.asArray().includes(ref)) list.push(ref);
  if (!arrayEntry(catalog, "AF")) catalog.set(PDFName.of("AF"), list);
}

function describe(specification: PDFDict, files: PDFDict): void {
  // The name is chosen before either key is filled. With only F present its text is copied to UF,
  // and with neither both become "attachment".
  const name = textString(textEntry(specification, "UF") ?? textEntry(specification, "F") ?? "attachment");
  setMissing(specification, "AFRelationship", PDFName.of("Unspecified"));
  setMissing(specification, "UF", name);
  setMissing(specification, "F", name);
  // Some programs give the file only under the newer key.
  const newer = files.get(PDFName.of("UF"));
  // This has to come before F is read below, or a stream held only under UF would get no type.
  if (newer) setMissing(files, "F", newer);
  const file = entryOf(files, "F");
  if (!(file instanceof PDFStream)) return;
  setMissing(file.dict, "Subtype", UNKNOWN_KIND);
  setMissing(file.dict, "Type", PDFName.of("EmbeddedFile"));
}

function setMissing(dict: PDFDict, key: string, value: Parameters<PDFDict["set"]>[1]): void {
  if (entryOf(dict, key) === undefined) dict.set(PDFName.of(key), value);
}
