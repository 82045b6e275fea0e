/** What this program stored round the texts that it wrote. */
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs";
import type { ContentOp } from "@quorvel/editing/content/stream/operations";
import { ALIGNMENTS } from "../textWriter/writeTexts";
import { ownProperties, readVerticalRecord, type VerticalRecord } from "../vertical-text/verticalRecord";

export interface OwnRecord {
  readonly align: TextStyle["align"] | null;
  readonly vertical: VerticalRecord | null;
}

/** By the place of an operation, the record that it stands in. */
export function ownRecords(ops: readonly ContentOp[]): ReadonlyMap<number, OwnRecord> {
  const records = new Map<number, OwnRecord>();
  // Holds what was in force outside each open mark. Marks without a record are pushed too, since
  // each EMC pops one entry and the pairs would shift otherwise.
  const open: (OwnRecord | null)[] = [];
  let inner: OwnRecord | null = null;
  ops.forEach((operation, place) => {
    const { op } = operation;
    if (op === "BDC" || op === "BMC") {
      open.push(inner);
      // A record replaces the outer one whole: an inner mark with only a vertical record hides the
      // outer alignment. A mark without a record leaves the outer one in force.
      inner = ownRecord(operation) ?? inner;
    } else if (op === "EMC") {
      // An EMC without a beginning finds the stack empty and leaves no record in force.
      inner = open.pop() ?? null;
    } else if (inner) {
      records.set(place, inner);
    }
  });
  return records;
}

function ownRecord(operation: ContentOp): OwnRecord | null {
  const stored = ownProperties(operation)?.get("Q");
  const align = typeof stored === "number" ? (ALIGNMENTS[stored] ?? null) : null;
  const vertical = readVerticalRecord(operation);
  return align || vertical ? { align, vertical } : null;
}
