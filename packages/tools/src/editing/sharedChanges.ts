import {
  BULGE_KEY,
  columnValuesKey,
  MARKUP_DATA_KEYS,
  MEASURING_KEYS,
  RISE_KEY,
  TAKEOFF_KEYS,
} from "@quorvel/annotations/model/dataKeys";
import { type Annotation, systemClock } from "@quorvel/annotations/model/markupRecord";
import { type MarkupPatch, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { readXfdfElement } from "@quorvel/annotations/xfdf/documents";
import { wholeSeconds } from "@quorvel/annotations/xfdf/elements/dates";
import { writeXfdfElement } from "@quorvel/annotations/xfdf/elements/writeElement";
import { isPlainObject } from "@quorvel/core/plainObject";

/** What became of one markup: without a `before` it was added, without an `after` it was removed. */
export interface MarkupChange {
  readonly before: Annotation | null;
  readonly after: Annotation | null;
}

type Members = { readonly [key: string]: unknown };

/** Half of one place and half of another would be nobody's. */
const PLACE = ["page", "start", "end", "points", "strokes", "quads", "position", "box", "rotation", "callout", "shape"];
const TEXT = ["contents", "richContents"];
/** What a measurement says follows from all of these. */
const MEASUREMENT = [
  ...PLACE,
  ...TEXT,
  ...["measure", BULGE_KEY, RISE_KEY],
  ...[MARKUP_DATA_KEYS.closedPerimeter, MARKUP_DATA_KEYS.noScale, MARKUP_DATA_KEYS.followsPageScale],
  ...Object.values(TAKEOFF_KEYS),
  ...Object.values(MEASURING_KEYS),
];
/** Their members are changed one by one. */
const COLLECTIONS: ReadonlySet<string> = new Set(["data", "flags", "font", columnValuesKey]);
/** These follow from the other fields. */
const DERIVED = ["rect", "extras", "modifiedAt"];

/**
 * Makes changes to markups that others may have changed as well since they were as the changes expect them. What others did
 * stays: a markup that they deleted doesn't come back, and one that they edited or answered isn't deleted. Gives the changes
 * as they were made.
 */
export function applyChanges(store: AnnotationStore, changes: readonly MarkupChange[]): MarkupChange[] {
  const puts = changes.flatMap((change) => {
    const { before, after } = change;
    if (!after) return [];
    const now = store.get(after.id) ?? null;
    if (now === before) return [change];
    if (!now || !before) return [];
    const changed = withChange(now, before, after);
    return changed === now ? [] : [{ before: now, after: changed }];
  });
  store.put(puts.flatMap(({ after }) => after ?? []));
  const removed = removable(store, changes);
  store.remove([...removed.keys()]);
  return [...puts, ...Array.from(removed.values(), (before) => ({ before, after: null }))];
}

/** The markups that the changes remove, by their ids, but for those that somebody else has a part in. */
function removable(store: AnnotationStore, changes: readonly MarkupChange[]): Map<string, Annotation> {
  const found = new Map<string, Annotation>();
  for (const { before, after } of changes) {
    const now = before && !after && store.get(before.id);
    if (now && isSameEdit(now, before)) found.set(now.id, now);
  }
  // The store takes answers and members of a group along.
  for (let size = -1; size !== found.size; ) {
    size = found.size;
    for (const id of found.keys()) if (store.childrenOf(id).some((child) => !found.has(child.id))) found.delete(id);
  }
  return found;
}

/** What people do to a markup is dated. Labels and legends that follow the drawing keep their date. */
function isSameEdit(a: Annotation, b: Annotation): boolean {
  return a === b || wholeSeconds(a.modifiedAt ?? 0) === wholeSeconds(b.modifiedAt ?? 0);
}

/** The markup with all that differs before and after, but for what isn't as it was before any more. */
export function withChange(markup: Annotation, before: Annotation, after: Annotation): Annotation {
  if (isSame(markup, before)) return after;
  if (markup.type !== before.type || markup.type !== after.type) return markup;
  const [now, from] = [markup, before].map((told) => withoutLabel(asTold(told)));
  const to = asTold(after);
  const isOther = (key: string) => !isSame(now[key] ?? now.data[key], from[key] ?? from.data[key]);
  if (Object.keys({ ...now, ...from }).every((key) => DERIVED.includes(key) || !isOther(key))) return after;
  const wholes = takeoffKindOf(markup) === null ? [[...PLACE, BULGE_KEY], TEXT] : [MEASUREMENT];
  const kept = new Set([...DERIVED, ...wholes.filter((keys) => keys.some(isOther)).flat()]);
  const changes = changedMembers(now, from, to, kept);
  if (Object.keys(changes).length === 0) return markup;
  return updateAnnotation(markup, { ...changes, modifiedAt: systemClock() } as MarkupPatch);
}

/** A label follows from what is measured, and that of a run's part from the other parts, too: nobody has edited it. */
function withoutLabel(told: ReturnType<typeof asTold>): ReturnType<typeof asTold> {
  const { measure, contents } = told;
  if (!isPlainObject(measure)) return told;
  const saysLabel = contents === measure.label;
  return { ...told, measure: { ...measure, label: "" }, ...(saysLabel && { contents: "", richContents: null }) };
}

/** As the markup comes back from others, who get it rounded. */
function asTold(markup: Annotation): Members & Pick<Annotation, "data"> {
  return { ...(readXfdfElement(writeXfdfElement(markup)) ?? markup) };
}

/** Undefined stands for members that go. */
function changedMembers(now: Members, from: Members, to: Members, kept: ReadonlySet<string>): Members {
  const changes = Object.keys({ ...from, ...to }).flatMap((key): [string, unknown][] => {
    const [is, was, becomes] = [now[key], from[key], to[key]];
    if (kept.has(key) || isSame(was, becomes)) return [];
    if (isSame(is, was)) return [[key, becomes]];
    if (!COLLECTIONS.has(key) || !isPlainObject(is) || !isPlainObject(was) || !isPlainObject(becomes)) return [];
    const members = Object.entries({ ...is, ...changedMembers(is, was, becomes, kept) });
    return [[key, Object.fromEntries(members.filter(([, value]) => value !== undefined))]];
  });
  return Object.fromEntries(changes);
}

function isSame(a: unknown, b: unknown): boolean {
  return a === b || JSON.stringify(a) === JSON.stringify(b);
}
