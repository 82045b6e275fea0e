import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import type { BtxItem } from "../file/btxToolSet";
import { dictionaryOf, entryName, type MarkupDictionary, stringOf } from "./markupDictionary";
import { parseMarkupDictionary } from "./syntax";

const MAX_RAW = 200_000;
const MAX_RESOURCES = 64;
const MAX_RESOURCE = 65_536;
const MAX_SCALE = 64;

/** Stands before the id of a resource where a dictionary names one. */
const RESOURCE_PREFIX = "BBObjPtr_";

/** The scale that a measuring tool carries, as text. */
export function btxMeasureOf({ raw, resources }: BtxItem): string | null {
  if (raw.length > MAX_RAW) return null;
  try {
    const dictionary = parseMarkupDictionary(raw);
    const measure =
      dictionaryOf(dictionary.get("Measure")) ??
      dictionaryOf(dictionary.get("BBMeasure")) ??
      resourceDictionary(entryName(dictionary.get("Measure")), resources);
    // biome-ignore lint/suspicious/noControlCharactersInRegex: some programs write them into the scale.
    const scale = (stringOf(measure?.get("R")) ?? "").replace(/[\0-\x1f\x7f]/g, "").trim();
    return scale.length > 0 && scale.length <= MAX_SCALE ? scale : null;
  } catch {
    return null; // a tool that can't be read has no scale
  }
}

function resourceDictionary(name: string | null, resources: BtxItem["resources"]): MarkupDictionary | null {
  if (!name?.startsWith(RESOURCE_PREFIX)) return null;
  const id = name.slice(RESOURCE_PREFIX.length);
  const found = resources.slice(0, MAX_RESOURCES).find((resource) => resource.id === id);
  return found && found.data.length <= MAX_RESOURCE ? parseMarkupDictionary(latin1Text(found.data)) : null;
}
