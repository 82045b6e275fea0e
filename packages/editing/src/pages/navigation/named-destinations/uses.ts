/*
 * Searches a document for the places that lead to a destination by name and groups them by that
 * name. It goes through the annotations of the pages, then the opening action, then the bookmarks.
 * Each place is kept as the dictionary and key that hold the name, so a rename can overwrite it
 * there without searching again.
 */
import { dictEntry, dictsEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { destinationName } from "../destinations/destination";
import {
  bookmarksOf,
  type DestinationPlace,
  destinationPlace,
  fileSpecificationPath,
} from "../destinations/remapLinks";
import { baseName } from "./fileNames";

/** Where a destination's name stands. */
export interface DestinationUse extends DestinationPlace {
  readonly asName: boolean;
  /** Buttons and the action of the opened file lead somewhere too, but aren't counted as links. */
  readonly by: "link" | "bookmark" | "other";
}

export interface DestinationUses {
  readonly byName: ReadonlyMap<string, readonly DestinationUse[]>;
  /** False when the limits ended the search. */
  readonly isWhole: boolean;
}

const MAX_ANNOTATIONS = 200_000;
const MAX_BOOKMARKS = 200_000;

export function findUses(document: PDFDocument, thisFile: string): DestinationUses {
  const byName = new Map<string, DestinationUse[]>();
  // Places that lead straight to a page have no name and are passed over, as are items without a
  // destination.
  const note = (place: DestinationPlace | null, by: DestinationUse["by"]): void => {
    const name = place && destinationName(entryOf(place.holder, place.key));
    if (!name) return;
    const use = { ...place, asName: name.asName, by };
    const uses = byName.get(name.name);
    if (uses) uses.push(use);
    else byName.set(name.name, [use]);
  };
  let annotations = 0;
  for (const { node } of document.getPages()) {
    for (const annotation of dictsEntry(node, "Annots")) {
      // The count runs over all pages together. What was found so far is still returned, which is
      // enough for listing, but renaming refuses to work with it.
      if (++annotations > MAX_ANNOTATIONS) return { byName, isWhole: false };
      note(placeIn(annotation, thisFile), nameEntry(annotation, "Subtype") === "Link" ? "link" : "other");
    }
  }
  const opening = dictEntry(document.catalog, "OpenAction");
  if (opening && nameEntry(opening, "S") === "GoTo") note({ holder: opening, key: "D" }, "other");
  let bookmarks = 0;
  for (const bookmark of bookmarksOf(document)) {
    if (++bookmarks > MAX_BOOKMARKS) return { byName, isWhole: false };
    note(placeIn(bookmark, thisFile), "bookmark");
  }
  return { byName, isWhole: true };
}

/** Some programs write links within a file as links to a file of that name. */
function placeIn(item: PDFDict, thisFile: string): DestinationPlace | null {
  const place = destinationPlace(item);
  if (place) return place;
  const action = dictEntry(item, "A");
  if (!action || nameEntry(action, "S") !== "GoToR") return null;
  const file = entryOf(action, "F");
  // A remote link without a file counts as one within this file. The test for a blank `thisFile`
  // is needed because an unreadable file path becomes "" and would otherwise equal it.
  const isThis = !file || (thisFile.trim() !== "" && fileKey(fileSpecificationPath(file) ?? "") === fileKey(thisFile));
  return isThis ? { holder: action, key: "D" } : null;
}

/**
 * Compares by the last part of the path alone, without case: "X\SET.PDF" and "set.pdf" give the
 * same key.
 */
function fileKey(path: string): string {
  return baseName(path.trim()).trim().toLowerCase();
}
