import { toEngineScale } from "@app/adapter/engine/engineScale";
import { parseToolScaleText } from "@app/model/measuring/toolScaleText";
import { type NumberFormat, toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import { defaultPrecision } from "@quorvel/measure/units/precision";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import type { BtxItem } from "../file/btxToolSet";
import {
  dictionaryOf,
  entryName,
  type MarkupDictionary,
  stringOf,
  stringOfText,
  textOfString,
} from "./markupDictionary";
import type { MarkupDictValue } from "./markupDictValue";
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
    // Some programs write control characters into it.
    const scale = textOfString(stringOf(measure?.get("R")) ?? "")
      .replace(/\p{Cc}/gu, "")
      .trim();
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

/** The Measure entry of a tool that has a scale of its own, as PDF files have it; null for a text that is no scale. */
export function measureEntry(scaleText: string): MarkupDictValue {
  const scale = parseToolScaleText(scaleText);
  if (!scale) return null;
  const { axis, distance, area } = toPdfMeasure({ scale: toEngineScale(scale), precision: defaultPrecision });
  return new Map<string, MarkupDictValue>([
    ["Type", { kind: "name", text: "Measure" }],
    ["Subtype", { kind: "name", text: "RL" }],
    ["R", stringOfText(scaleText)],
    ["X", axis.map(formatEntry)],
    ["D", distance.map(formatEntry)],
    ["A", area.map(formatEntry)],
  ]);
}

function formatEntry({ unit, factor, precision, display }: NumberFormat): MarkupDictValue {
  return new Map<string, MarkupDictValue>([
    ["Type", { kind: "name", text: "NumberFormat" }],
    ["U", stringOfText(unit)],
    ["C", factor],
    ["D", precision],
    ["F", { kind: "name", text: display }],
  ]);
}
