import { incompleteMark, isIncomplete } from "@app/adapter/markups/exchange/drawingElements";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { LibraryItem } from "./libraryItems";
import { library } from "./opened";

/**
 * Puts a new version in a file's place. Markups that it brings along hold, as somebody may have drawn on it elsewhere. Of
 * those that the library keeps beside the file, the ones that it lacks stay.
 */
export async function replaceWithVersion({ id }: LibraryItem, version: Uint8Array) {
  const text = await library().readMarkups(id);
  const markups = text === null ? undefined : await markupsBeside(version, text);
  return library().replaceFile(id, version, markups);
}

async function markupsBeside(version: Uint8Array, text: string): Promise<string> {
  const read = await readPdfAnnotations(version).catch(() => null); // a protected one, for instance
  const own = read?.xfdf ? readXfdf(read.xfdf) : null;
  const ownIds = new Set(own?.annotations.map((markup) => markup.id));
  const ownElements = new Set(own?.other.map((element) => element.name));
  const { annotations, other } = readXfdf(text);
  const kept = other.filter((element) => !ownElements.has(element.name) && !isIncomplete([element]));
  return writeXfdf(
    annotations.filter((markup) => !ownIds.has(markup.id)),
    { other: [...kept, incompleteMark()] },
  );
}
