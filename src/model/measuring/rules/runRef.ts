import { newId } from "@quorvel/annotations/model/markupRecord";
import { isPlainObject } from "@quorvel/core/plainObject";

/**
 * Names the run that a measurement is a part of, and which part it is. A run is one measurement that goes over several
 * sheets, with a markup for its part on each.
 */
export interface RunRef {
  readonly id: string;
  /** From 1 to 9999. */
  readonly order: number;
}

const MAX_ID = 64;
const MAX_ORDER = 9999;
const REF_TEXT = /^([A-Za-z0-9-]{1,64}):(\d{1,4})$/;

export function newRunId(): string {
  return `run-${newId().slice(0, 8)}`;
}

export function runRefText({ id, order }: RunRef): string {
  return `${id}:${order}`;
}

/** Reads the text, or the record itself. */
export function readRunRef(value: unknown): RunRef | null {
  if (typeof value === "string") {
    const [, id, order] = REF_TEXT.exec(value) ?? [];
    return checkedRef(id, Number(order));
  }
  return isPlainObject(value) ? checkedRef(value.id, value.order) : null;
}

function checkedRef(id: unknown, order: unknown): RunRef | null {
  const name = typeof id === "string" ? id.trim().slice(0, MAX_ID) : "";
  const isOrder = typeof order === "number" && Number.isInteger(order) && order >= 1 && order <= MAX_ORDER;
  return name !== "" && isOrder ? { id: name, order } : null;
}
