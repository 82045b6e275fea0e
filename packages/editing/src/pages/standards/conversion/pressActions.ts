/** A press follows no links. */

import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFDict, type PDFDocument, PDFName, PDFNumber } from "@quorvel/pdf/library/pdfLibrary";
import { forEachDictionary } from "../../content/streams/dictionaryWalk";
import { FLAGS } from "../../files/document-facts/archiveRules";
import { arrayEntry } from "../../frame/dictionaryEntries";
import { isAction } from "../readerActions";
import type { Fixes } from "./fixes";
import { removeMarkups } from "./markupRemoval";

const [ACTION, DESTINATION, OPENING] = ["A", "Dest", "OpenAction"].map((key) => PDFName.of(key));

/** Removes links and whatever else does something. Bookmarks go on to lead to their pages, which takes no action. */
export function settleActions(document: PDFDocument, fixes: Fixes): void {
  const isLink = (markup: PDFDict) => nameEntry(markup, "Subtype") === "Link" && !printsBorder(markup);
  removeMarkups(document, isLink, "Links removed", fixes);
  forEachDictionary(document, (dict) => {
    settleAction(dict, ACTION, DESTINATION, fixes);
    settleAction(dict, OPENING, OPENING, fixes);
  });
}

/** `place` is the entry that leads to a page without an action. */
function settleAction(dict: PDFDict, key: PDFName, place: PDFName, fixes: Fixes): void {
  const action = dict.lookup(key);
  if (!isAction(action)) return;
  const destination = nameEntry(action, "S") === "GoTo" ? action.get(PDFName.of("D")) : undefined;
  dict.delete(key);
  if (destination === undefined) fixes.note("Actions removed");
  else if (!dict.has(place)) dict.set(place, destination);
}

/** Whether paper shows where the link is. */
function printsBorder(link: PDFDict): boolean {
  if (!((numberEntry(link, "F") ?? 0) & FLAGS.print)) return false;
  if (dictEntry(link, "AP")) return true;
  const style = dictEntry(link, "BS");
  const border = arrayEntry(link, "Border");
  const width = style ? entryOf(style, "W") : border?.size() ? border.lookup(2) : undefined;
  const hasColour = arrayEntry(link, "C")?.size() !== 0;
  return hasColour && !(width instanceof PDFNumber && width.asNumber() === 0);
}
