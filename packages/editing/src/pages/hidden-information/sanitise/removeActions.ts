/*
 * Takes actions out of the dictionary that holds them, by their kind or by a test of the caller. A
 * call looks at one dictionary and doesn't follow chains: for deeper actions the caller has to
 * pass their dictionaries, too.
 */
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, PDFName, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";

/** Actions that run something, open something else, or change what is shown. */
export const SCRIPTING_ACTIONS: ReadonlySet<string> = new Set([
  "JavaScript",
  "Launch",
  "SubmitForm",
  "ImportData",
  "ResetForm",
  "Rendition",
  "Sound",
  "Movie",
  "GoToR",
  "GoToE",
  "Hide",
  "SetOCGState",
  "Trans",
  "GoTo3DView",
  "RichMediaExecute",
]);

/** Removes the actions of these kinds that a dictionary starts, and gives their number. */
export function removeActions(dict: PDFDict, kinds: ReadonlySet<string>): number {
  return removeActionsWhere(dict, (action) => action instanceof PDFDict && kinds.has(nameEntry(action, "S") ?? ""));
}

export function removeActionsWhere(dict: PDFDict, isUnwanted: (action: PDFObject | undefined) => boolean): number {
  // Entries may be references, so the test gets the object behind them.
  const isRemoved = (value: PDFObject | undefined) => isUnwanted(dict.context.lookup(value));
  let removed = 0;
  for (const key of [PDFName.of("A"), PDFName.of("Next")]) {
    const [stored, list] = [dict.get(key), dict.lookup(key)];
    // What follows in the `Next` of a removed action goes with it, uncounted.
    if (stored && isRemoved(stored)) {
      dict.delete(key);
      removed++;
    } else if (list instanceof PDFArray) {
      // Backwards, since a removal shifts the later entries.
      for (let index = list.size() - 1; index >= 0; index--) {
        if (!isRemoved(list.get(index))) continue;
        list.remove(index);
        removed++;
      }
    }
  }
  return removed;
}
