/** What a reader does by itself or at a click, such as opening another page. */

import { entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { forEachDictionary } from "../content/streams/dictionaryWalk";
import { SCRIPTING_ACTIONS } from "../hidden-information/sanitise/removeActions";

const ACTIONS = new Set([...SCRIPTING_ACTIONS, "GoTo", "URI", "Named", "Thread"]);

/** Whether a value is something that a reader does. Parts of tagged files have an S as well, and a parent. */
export function isAction(value: PDFObject | undefined): value is PDFDict {
  return value instanceof PDFDict && ACTIONS.has(nameEntry(value, "S") ?? "") && entryOf(value, "P") === undefined;
}

/** Presses do nothing: files for them may not even ask for another page. */
export function findActions(document: PDFDocument): string[] {
  const found = new Set<string>();
  forEachDictionary(document, (dict) => {
    for (const key of ["A", "OpenAction"]) {
      const action = entryOf(dict, key);
      if (isAction(action)) found.add(`${nameEntry(action, "S")} action`);
    }
  });
  return [...found];
}
