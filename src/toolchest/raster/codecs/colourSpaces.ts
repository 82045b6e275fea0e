/*
 * Finds out how many components the samples of a PDF colour space have and, for an indexed space,
 * which colours its numbers mean. readColourSpace takes a name or a list and calls itself for a
 * space kept in a resource and for the base of an indexed one. Its depth falls with each such
 * resource, so a resource that names itself ends in null instead of endless recursion.
 */
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { entryList, entryName, entryNumber, stringOf } from "../../btx/dictionary/markupDictionary";
import type { MarkupDictValue } from "../../btx/dictionary/markupDictValue";
import {
  filterNames,
  readStoredStream,
  readStoredValue,
  resourceIdOf,
  type StoredStream,
} from "../content/streamObject";
import { decodeFilters, undoableFilters } from "./decodeFilters";

/**
 * Room for 256 colours of four components.
 */
const MAX_LOOKUP = 1024;
const MAX_INDEX = 255;

/** Gives the bytes of a tool's resource by its id. */
export type FindResource = (id: string) => Uint8Array | null;

export interface ColourSpace {
  /** 1 is grey, 3 are RGB, 4 are CMYK. */
  readonly components: number;
  /** Of an indexed space: the colours that its samples number, and the last number. */
  readonly palette?: { readonly colours: Uint8Array; readonly last: number };
}

const DEVICE_SPACES: ReadonlyMap<string, number> = new Map([
  ...(["DeviceGray", "G", "CalGray"].map((name) => [name, 1]) as [string, number][]),
  ...(["DeviceRGB", "RGB", "CalRGB"].map((name) => [name, 3]) as [string, number][]),
  ...(["DeviceCMYK", "CMYK"].map((name) => [name, 4]) as [string, number][]),
]);

/** Null for a space that pictures can't be read in. `depth` is how many resources may still be followed. */
export function readColourSpace(
  value: MarkupDictValue | undefined,
  find: FindResource,
  depth: number,
): ColourSpace | null {
  const name = entryName(value);
  if (name !== null) {
    const components = DEVICE_SPACES.get(name);
    if (components) return { components };
    // A name that is no device space may point to a resource. From depth 2 the space found there
    // is read with depth 1, which still lets it fetch its profile; at 0 nothing more is fetched.
    const bytes = depth > 0 ? find(resourceIdOf(value) ?? "") : null;
    return bytes && readColourSpace(readStoredValue(bytes), find, depth - 1);
  }
  const list = entryList(value) ?? [];
  const family = entryName(list[0]) ?? "";
  if (family === "ICCBased") {
    const profile = depth > 0 ? storedStream(list[1], find) : null;
    // Only the number of components is taken from the profile. Its colours are then treated as
    // plain grey, RGB or CMYK.
    const components = entryNumber(profile?.dictionary.get("N")) ?? 0;
    return [1, 3, 4].includes(components) ? { components } : null;
  }
  if (family === "Indexed" || family === "I") return indexedSpace(list, find, depth);
  const components = DEVICE_SPACES.get(family);
  return components ? { components } : null;
}

function storedStream(value: MarkupDictValue | undefined, find: FindResource): StoredStream | null {
  const bytes = find(resourceIdOf(value) ?? "");
  return bytes && readStoredStream(bytes);
}

function indexedSpace(list: readonly MarkupDictValue[], find: FindResource, depth: number): ColourSpace | null {
  const base = readColourSpace(list[1], find, depth);
  const last = entryNumber(list[2]);
  const colours = lookupOf(list[3], find);
  // An indexed space can't be the base of another, as its samples would be numbers again, not
  // colours.
  if (!base || base.palette || last === null || !Number.isInteger(last) || last < 0 || last > MAX_INDEX) return null;
  // A last number of 1 over RGB needs (1 + 1) * 3 = 6 bytes. Longer tables are cut to that,
  // shorter ones refused, so a number up to `last` has all its components.
  const size = (last + 1) * base.components;
  if (!colours || colours.length < size) return null;
  return { components: base.components, palette: { colours: colours.subarray(0, size), last } };
}

function lookupOf(value: MarkupDictValue | undefined, find: FindResource): Uint8Array | null {
  const inline = stringOf(value);
  if (inline !== null) return latin1Bytes(inline.slice(0, MAX_LOOKUP));
  const bytes = find(resourceIdOf(value) ?? "");
  const stored = bytes && readStoredStream(bytes);
  // What isn't a stream with data is taken as the colours themselves; a resource that wasn't found
  // stays null.
  if (!stored?.data) return bytes;
  // "unknown" is in no list of filters, so filters that can't be read make the lookup null.
  const filters = undoableFilters(filterNames(stored.dictionary) ?? ["unknown"]);
  try {
    return filters && decodeFilters(stored.data, filters, MAX_LOOKUP);
  } catch {
    return null; // damaged or too long
  }
}
