/** The marked content that texts stand in: what this program stored round them, and their layers. */
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { begunLayer, type ContentOp } from "@quorvel/editing/content/stream/operations/contentOp";
import { ALIGNMENTS } from "../textWriter/writeTexts";
import { ownProperties, readVerticalRecord, type VerticalRecord } from "../vertical-text/verticalRecord";

export interface MarkedPlace {
  readonly align: TextStyle["align"] | null;
  readonly vertical: VerticalRecord | null;
  /** The names of the layers among the page's resources, the outermost first. */
  readonly layers: readonly string[];
}

const PLAIN: MarkedPlace = { align: null, vertical: null, layers: [] };

/** By the place of an operation what it stands in. Operations outside of all that are left out. */
export function markedPlaces(ops: readonly ContentOp[]): ReadonlyMap<number, MarkedPlace> {
  const places = new Map<number, MarkedPlace>();
  const open: MarkedPlace[] = [];
  let inner = PLAIN;
  ops.forEach((operation, place) => {
    const { op } = operation;
    if (op === "BDC" || op === "BMC") {
      open.push(inner);
      inner = placeWithin(operation, inner);
    } else if (op === "EMC") {
      inner = open.pop() ?? PLAIN;
    } else if (inner !== PLAIN) {
      places.set(place, inner);
    }
  });
  return places;
}

function placeWithin(operation: ContentOp, outer: MarkedPlace): MarkedPlace {
  const layer = begunLayer(operation);
  if (layer !== null) return { ...outer, layers: [...outer.layers, layer] };
  const stored = ownProperties(operation)?.get("Q");
  const align = typeof stored === "number" ? (ALIGNMENTS[stored] ?? null) : null;
  const vertical = readVerticalRecord(operation);
  return align || vertical ? { ...outer, align, vertical } : outer;
}
