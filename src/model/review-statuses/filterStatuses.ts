import { REVIEW_STATUS_NAMES, REVIEW_STATUSES } from "@quorvel/annotations/model/markupRecord";
import { parseJson } from "@quorvel/core/parseJson";
import type { MarkupRow } from "../markupRow";
import { reviewStatusSet } from "./statusSets";
import { type StatusTone, statusTone } from "./statusTone";

/** Filters know a review status by its id, and one of people's own by its set and its value, as JSON. */
export function ownStatusKeys({ customStatus = [] }: Pick<MarkupRow, "customStatus">): string[] {
  return customStatus.map(({ set, value }) => JSON.stringify([set, value]));
}

/** What a filter's button says; null for what is no status. */
export function filterStatus(key: string): { readonly name: string; readonly tone: StatusTone } | null {
  const review = REVIEW_STATUSES.find((status) => status === key);
  const own = review ? [reviewStatusSet.id, REVIEW_STATUS_NAMES[review]] : parseJson(key);
  const [set, name] = Array.isArray(own) ? own : [];
  return typeof set === "string" && typeof name === "string" ? { name, tone: statusTone(set, name) } : null;
}

/** The review statuses, and those of people's own that the markups have or the filter is set to. */
export function statusesToFilter(markups: readonly MarkupRow[], chosen: readonly string[]): string[] {
  return [...new Set([...REVIEW_STATUSES, ...markups.flatMap(ownStatusKeys), ...chosen])];
}
