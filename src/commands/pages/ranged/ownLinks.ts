import {
  dictValue,
  isDict,
  isName,
  type NamedDestinations,
  type PageCopySource,
  readNamedDests,
  resolveValue,
  type SourceObject,
} from "@quorvel/pdf/files/page-copy";
import { isNameValue, isStringValue, latin1Text, type PdfDict, type PdfValue } from "@quorvel/pdf/objects/syntax";

/** Reads a file as if its links named no destinations, but said where those are: copied pages leave the names behind. */
export async function withOwnLinks(source: PageCopySource, catalog: PdfDict): Promise<PageCopySource> {
  const hasNames = ["Dests", "Names"].some((key) => catalog.entries.has(key));
  const named = hasNames ? await readNamedDests(source, catalog) : null;
  return named ? { get: async (num) => withPlace(source, await source.get(num), named) } : source;
}

async function withPlace(
  source: PageCopySource,
  object: SourceObject | undefined,
  named: NamedDestinations,
): Promise<SourceObject | undefined> {
  const link = object?.value;
  if (!isDict(link) || !isName(link.entries.get("Subtype"), "Link")) return object;
  const place = placeOf(await resolveValue(source, link.entries.get("Dest")), named);
  if (place) return { value: dictValue(new Map(link.entries).set("Dest", place)) };
  const action = await resolveValue(source, link.entries.get("A"));
  if (!isDict(action) || !isName(action.entries.get("S"), "GoTo")) return object;
  const target = placeOf(await resolveValue(source, action.entries.get("D")), named);
  if (!target) return object;
  const shown = dictValue(new Map(action.entries).set("D", target));
  return { value: dictValue(new Map(link.entries).set("A", shown)) };
}

/** Null for a destination that isn't a name. */
function placeOf(destination: PdfValue | undefined, named: NamedDestinations): PdfValue | null {
  const name = isStringValue(destination) ? latin1Text(destination.bytes) : null;
  const found = named.get(isNameValue(destination) ? destination.name : (name ?? ""));
  const place = isDict(found) ? found.entries.get("D") : found;
  return Array.isArray(place) ? place : null;
}
