import { appStore } from "@app/state/app-store/appStore";
import { engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { withPaperPoint } from "@quorvel/annotations/model/data-records/textPoint";
import { MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, FreeTextMarkup, MarkupData, MarkupFont } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, type MarkupPatch } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { TransactionOptions } from "@quorvel/annotations/model/store/storeChange";
import { BLACK, TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { rectCentre, rectsEqual } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { readSpaces } from "./analysis/readSpaces";
import { outlineOf, spaceLabelPoint } from "./analysis/spaceOutlines";
import { spaceOf } from "./analysis/spaceRecord";
import { scaleInfoOf, spaceLabelText } from "./analysis/spaceTexts";

const FONT: MarkupFont = { family: "Helvetica", size: 10, colour: BLACK };
/** Of the font size. */
const LETTER_WIDTH = 0.56;
const LINE_HEIGHT = 1.25;
const MAX_TEXT = 400;
/** A burst of changes, a drag say, writes each label once. */
const QUIET_MS = 200;
/** What a person chooses: it can be undone, and others in a session are told. */
const CHOSEN = { source: "spaceLabels" } as const;
/** These changes follow the spaces: they are no steps to undo, and others' labels follow by themselves. */
const FOLLOWING = { ...CHOSEN, origin: "remote" } as const;

export interface SpaceLabelsState {
  readonly on: boolean;
  readonly perimeter: boolean;
}

/** What a label was written from. */
interface LabelRecord {
  /** The id of the space. */
  readonly space: string;
  readonly text: string;
  readonly at: readonly [x: number, y: number];
  readonly perimeter: boolean;
}

interface SpaceLabel {
  readonly markup: FreeTextMarkup;
  readonly record: LabelRecord;
}

function labelOf(markup: Annotation): SpaceLabel | null {
  const stored = markup.data[MEASURING_KEYS.spaceLabel];
  if (markup.type !== "freetext" || !isPlainObject(stored)) return null;
  const { space, text, at, perimeter } = stored;
  if (typeof space !== "string" || typeof text !== "string") return null;
  if (!Array.isArray(at) || at.length !== 2 || !at.every((value) => typeof value === "number")) return null;
  const record = { space, text: text.slice(0, MAX_TEXT), at: [at[0], at[1]] as const, perimeter: perimeter === true };
  return { markup, record };
}

function presentLabels(): SpaceLabel[] {
  return (storeInFront()?.all() ?? []).flatMap((markup) => labelOf(markup) ?? []);
}

/** Labels are on while there is one. */
export function spaceLabelsState(): SpaceLabelsState {
  const labels = presentLabels();
  return { on: labels.length > 0, perimeter: labels.some(({ record }) => record.perimeter) };
}

/** Writes the labels on the sheet, or takes them away. Without `perimeter` that choice stays. */
export function applySpaceLabels(
  on: boolean,
  perimeter = spaceLabelsState().perimeter,
  options: TransactionOptions = CHOSEN,
): void {
  const store = storeInFront();
  if (!store) return;
  const labels = presentLabels();
  if (on) store.transaction(() => writeLabels(store, labels, perimeter), options);
  else remove(store, labels, options);
}

function remove(store: AnnotationStore, labels: readonly SpaceLabel[], options?: TransactionOptions): void {
  store.remove(
    labels.map(({ markup }) => markup.id),
    options,
  );
}

function writeLabels(store: AnnotationStore, labels: readonly SpaceLabel[], perimeter: boolean): void {
  const labelsBySpace = groupBy(labels, ({ record }) => record.space);
  const { result } = readSpaces(appStore.get().markups);
  const unlabelled = new Set<string>();
  for (const row of result.rows) {
    const space = store.get(row.id);
    const text = spaceLabelText(row, scaleInfoOf(row), perimeter);
    const point = space && spaceLabelPoint(outlineOf(space) ?? []);
    if (!point || !text) {
      unlabelled.add(row.id);
      continue;
    }
    const at = [roundTo(point.x, 3), roundTo(point.y, 3)] as const;
    const record: LabelRecord = { space: row.id, text, at, perimeter };
    const onPage = (labelsBySpace.get(row.id) ?? []).filter(({ markup }) => markup.page === row.page);
    const twins = onPage.filter((label) => hasTwin(label, onPage));
    remove(store, twins);
    const present = onPage.filter((label) => !twins.includes(label));
    for (const label of present) if (!isWritten(label, record)) store.update(label.markup.id, changesOf(label, record));
    if (present.length === 0) store.add(newLabel(row.page, record));
  }
  // A space that was only not read, as there are too many, keeps its label.
  const isLabelled = ({ markup, record }: SpaceLabel) => {
    const space = store.get(record.space);
    return space?.page === markup.page && spaceOf(space.data) !== null && !unlabelled.has(space.id);
  };
  remove(
    store,
    labels.filter((label) => !isLabelled(label)),
  );
}

/** In a session everybody's window labels a new room, and all get all of these labels: the first id stays with each of them. */
function hasTwin({ markup }: SpaceLabel, labels: readonly SpaceLabel[]): boolean {
  return labels.some(({ markup: other }) => other.id < markup.id && rectsEqual(other.box, markup.box));
}

function isWritten({ record }: SpaceLabel, { text, at, perimeter }: LabelRecord): boolean {
  return record.text === text.slice(0, MAX_TEXT) && record.perimeter === perimeter && isSamePlace(record.at, at);
}

function isSamePlace(a: LabelRecord["at"], b: LabelRecord["at"]): boolean {
  return a[0] === b[0] && a[1] === b[1];
}

function dataOf(record: LabelRecord): MarkupData {
  return { [MEASURING_KEYS.spaceLabel]: { ...record } };
}

/** A label that somebody moved aside stays there until its room changes. */
function changesOf({ markup, record: before }: SpaceLabel, record: LabelRecord): MarkupPatch {
  const centre = isSamePlace(before.at, record.at) ? rectCentre(markup.box) : pointOf(record);
  const data = { ...markup.data, ...dataOf(record) };
  return { contents: record.text, richContents: null, box: boxAbout(centre, record.text, markup.font), data };
}

function pointOf({ at: [x, y] }: LabelRecord): Point {
  return { x, y };
}

function boxAbout(centre: Point, text: string, { size }: MarkupFont): Rect {
  const lines = text.split("\n");
  const longest = Math.max(...lines.map((line) => line.length));
  const width = Math.ceil(longest * FONT.size * LETTER_WIDTH + 8);
  const height = Math.ceil(lines.length * FONT.size * LINE_HEIGHT + 4);
  return rectAbout(centre, (width * size) / FONT.size, (height * size) / FONT.size);
}

/** All labels are as large to the reader, whatever the unit of their page. */
function newLabel(page: PageIndex, record: LabelRecord): FreeTextMarkup {
  const { userUnit = 1 } = engineInFront().readerSpace(page + 1) ?? {};
  const font = userUnit === 1 ? FONT : { ...FONT, size: FONT.size / userUnit };
  const data = withPaperPoint("freetext", dataOf(record), userUnit);
  return createAnnotation("freetext", {
    ...{ page, subject: "Space label", contents: record.text, data, toolName: "freeText" },
    author: appStore.get().author.trim() || null,
    box: boxAbout(pointOf(record), record.text, font),
    // Upright on a turned page.
    rotation: engineInFront().pageBoxes(page + 1)?.rotation ?? 0,
    ...{ kind: "plain", callout: null, font, align: "centre", verticalAlign: "middle", autoSize: "none" },
    ...{ colour: TRANSPARENT, fillColour: TRANSPARENT, strokeWidth: 0 },
  });
}

let isWatching = false;

/** Keeps the labels in step with the spaces and scales until the function that it gives is called. */
export function watchSpaceLabels(): () => void {
  if (isWatching) return () => {};
  isWatching = true;
  const present = () => [appStore.get().markups, appStore.get().scales, measureStore.get().viewports];
  let known = present();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const follow = () => {
    const now = present();
    if (now.every((part, index) => part === known[index])) return;
    known = now;
    clearTimeout(timer);
    timer = setTimeout(updateQuietly, QUIET_MS);
  };
  const offs = [appStore.subscribe(follow), measureStore.subscribe(follow)];
  return () => {
    for (const off of offs) off();
    clearTimeout(timer);
    isWatching = false;
  };
}

function updateQuietly(): void {
  try {
    const listed = new Set(appStore.get().markups.map(({ id }) => id));
    const labels = presentLabels();
    // A label that was grouped with its room has no row of its own.
    const isListed = ({ markup }: SpaceLabel) => listed.has(engineInFront().groupRootId(markup.id));
    // While a drawing is still being read the list may be that of the one before.
    if (labels.length === 0 || !labels.every(isListed)) return;
    // One without its room isn't chosen any more: it is what a quick undo of both has left.
    const isOn = labels.some(({ record }) => storeInFront()?.has(record.space));
    applySpaceLabels(isOn, undefined, FOLLOWING);
  } catch (error) {
    // Nobody asked for it just now, and the next change tries again.
    console.error("The labels of the spaces could not be brought up to date:", error);
  }
}
