import { PDFCrossRefStream, type PDFRef } from "@cantoo/pdf-lib";

interface CrossReferences {
  readonly entries: { readonly ref: PDFRef }[];
}

/**
 * The library keeps the entries of a cross-reference stream in order, and looks for the place of each one from the start.
 * They come nearly in order, so it is found at the end: with 300,000 objects that is a second in place of a minute.
 */
function addEntriesFromTheEnd(): void {
  Object.assign(PDFCrossRefStream.prototype, {
    appendEntry(this: CrossReferences, entry: CrossReferences["entries"][number]): void {
      let place = this.entries.length;
      while (place > 0 && this.entries[place - 1].ref.objectNumber > entry.ref.objectNumber) place--;
      this.entries.splice(place, 0, entry);
    },
  });
}

addEntriesFromTheEnd();
