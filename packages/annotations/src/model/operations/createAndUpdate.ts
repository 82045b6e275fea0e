import { BLACK, TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { openRing } from "@quorvel/core/geometry/polygon";
import { measureGeometry } from "@quorvel/measure/geometry/measureGeometry";
import { annotationRect, ZERO_RECT } from "../../geometry/bounds/markupBounds";
import { measureGeometryOf } from "../../geometry/bounds/measured";
import { restyleRichText } from "../../rich-text/styled/restyle";
import { withoutAppearance, withoutEmptiness } from "../data-records/hatchSettings";
import { refreshKeptExtras } from "../kept-extras/keptExtras";
import {
  type Annotation,
  DEFAULT_FLAGS,
  type FreeTextMarkup,
  type MarkupBase,
  type MarkupFont,
  type MarkupOf,
  type MarkupType,
  NOTE_FLAGS,
  type NoteMarkup,
  newId,
  SOLID_BORDER,
  systemClock,
} from "../markupRecord";
import { derivedLabel } from "../quantities/derivedLabel";

/** The fields that a kind adds to those that all markups have. */
type OwnFields<T extends MarkupType> = Omit<MarkupOf<T>, keyof MarkupBase | "type">;

/** What a new markup is made from: its kind's fields and its page, and whatever shall differ from the defaults. */
export type NewMarkup<T extends MarkupType> = OwnFields<T> &
  Partial<Omit<MarkupBase, "rect">> &
  Pick<MarkupBase, "page">;

type Changeable<T> = T extends unknown ? Partial<Omit<T, "id" | "type" | "rect">> : never;

/** Any fields of a markup but its id, type and derived rect. */
export type MarkupPatch = Changeable<Annotation>;

export interface MarkupOrigin {
  readonly clock?: () => number;
  readonly idGenerator?: () => string;
  readonly author?: string | null;
}

export function createAnnotation<T extends MarkupType>(
  type: T,
  fields: NewMarkup<T>,
  { clock = systemClock, idGenerator = newId, author = null }: MarkupOrigin = {},
): MarkupOf<T> {
  const now = clock();
  const defaults: Omit<MarkupBase, "id" | "page" | "rect"> = {
    author,
    subject: null,
    contents: "",
    richContents: null,
    createdAt: now,
    modifiedAt: now,
    flags: type === "text" ? NOTE_FLAGS : DEFAULT_FLAGS,
    colour: BLACK,
    fillColour: TRANSPARENT,
    opacity: 1,
    strokeWidth: 1,
    border: SOLID_BORDER,
    intent: null,
    inReplyTo: null,
    replyType: null,
    toolName: null,
    measure: null,
    data: {},
    extras: null,
  };
  const id = fields.id || idGenerator();
  const record = withSoundPoints({ ...defaults, ...fields, id, type, rect: ZERO_RECT } as unknown as Annotation);
  if (record.type === "unknown") return record as MarkupOf<T>;
  const labelled = withLabel(record, false);
  return { ...labelled, rect: annotationRect(labelled) } as MarkupOf<T>;
}

/** A record that nobody else has yet. Thousands are changed at once, and each copy on the way would be garbage. */
export type NewRecord = Annotation & { rect: MarkupBase["rect"]; extras: MarkupBase["extras"] };

/** Thousands may be recoloured at once, and their bounds stay. */
const BESIDE_BOUNDS: ReadonlySet<string> = new Set([
  ...["colour", "fillColour", "opacity", "contents", "richContents"],
  ...["author", "subject", "modifiedAt", "flags"],
]);

/** The changed record; the same one for an empty patch. The date of change is the store's to set. */
export function updateAnnotation<T extends Annotation>(old: T, patch: MarkupPatch): T {
  if (Object.keys(patch).length === 0) return old;
  let record = { ...old, ...patch, id: old.id, type: old.type } as NewRecord;

  const newContents = patch.contents !== undefined && patch.contents !== old.contents;
  if (newContents && !("richContents" in patch)) record = { ...record, richContents: null };
  if (old.type === "freetext" && record.type === "freetext" && "font" in patch && !("richContents" in patch)) {
    record = withRestyledText(record, old.font);
  }
  if ("points" in patch) record = withSoundPoints(record);
  const keepsExtras = !("extras" in patch);
  if (keepsExtras && record.extras) record.extras = withoutEmptiness(withoutAppearance(record.extras));
  if (record.measure && measuresAnew(old, record)) {
    record = withLabel(record, "contents" in patch, derivedLabel(record));
  }
  if (!record.measure && !("contents" in patch)) record = withAngle(old, record);
  if (record.type === "unknown") return record as T;

  const isBeside = Object.keys(patch).every((name) => BESIDE_BOUNDS.has(name));
  if (!isBeside) record.rect = annotationRect(record);
  if (keepsExtras) record.extras = refreshKeptExtras(record.extras, old, record);
  return record as Annotation as T;
}

/** A ring loses its repeated closing point; an arc must have its three points. */
function withSoundPoints(record: Annotation): Annotation {
  if (record.type === "arc" && record.points.length !== 3) {
    throw new RangeError(`An arc needs exactly 3 points, got ${(record.points as readonly Point[]).length}`);
  }
  if (record.type !== "polygon") return record;
  const points = openRing(record.points);
  return points === record.points ? record : { ...record, points };
}

function withRestyledText(record: FreeTextMarkup, before: MarkupFont): FreeTextMarkup {
  const { font, richContents } = record;
  if (!richContents) return record;
  const differs = (key: "bold" | "italic" | "underline" | "strikeout") => Boolean(font[key]) !== Boolean(before[key]);
  const { colour } = font;
  const restyled = restyleRichText(richContents, {
    weight: differs("bold"),
    slant: differs("italic"),
    decoration: differs("underline") || differs("strikeout"),
    colour: colour.r !== before.colour.r || colour.g !== before.colour.g || colour.b !== before.colour.b,
  });
  return restyled === richContents ? record : { ...record, richContents: restyled };
}

function measuresAnew(before: Annotation, after: Annotation): boolean {
  const { measure } = before;
  if (!measure || measure.kind !== after.measure?.kind) return true;
  const same = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);
  return !same(measure.settings, after.measure.settings) || !same(measureGeometryOf(before), measureGeometryOf(after));
}

/** The label of what is measured now; the contents follow it unless the caller gave some. */
function withLabel(record: Annotation, keepContents: boolean, derived: string | null = null): Annotation {
  const geometry = record.measure && measureGeometryOf(record);
  if (!record.measure || !geometry) return record;
  const label = derived ?? measuredLabel(() => measureGeometry(geometry, record.measure!.settings).label);
  const measured = { ...record, measure: { ...record.measure, label } };
  return keepContents || record.contents === label ? measured : { ...measured, contents: label, richContents: null };
}

/** An angle is measured without a scale: its contents are its label. */
function withAngle(before: Annotation, after: Annotation): Annotation {
  const label = derivedLabel(after);
  if (label === null || label === after.contents || before.contents !== derivedLabel(before)) return after;
  return { ...after, contents: label, richContents: null };
}

/** What a markup measures as its scale alone tells it, whatever units and precision its label has; null for any other. */
export function labelInScaleUnits(markup: Annotation): string | null {
  const { measure } = markup;
  const geometry = measure && measureGeometryOf(markup);
  if (!measure || !geometry) return null;
  return derivedLabel(markup) ?? measuredLabel(() => measureGeometry(geometry, measure.settings).label);
}

/** What can't be measured under its scale has no label. */
function measuredLabel(measure: () => string): string {
  try {
    return measure();
  } catch (error) {
    if (error instanceof RangeError) return "";
    throw error;
  }
}

export interface Reply {
  readonly contents?: string;
  readonly state?: string | null;
  readonly author?: string | null;
}

/** A note that answers a markup, or sets its review state. */
export function makeReply(parent: Annotation, reply: Reply, options?: MarkupOrigin): NoteMarkup {
  const state = reply.state && reply.state !== "None" ? reply.state : null;
  return createAnnotation(
    "text",
    {
      page: parent.page,
      position: { x: parent.rect.x1, y: parent.rect.y2 },
      icon: "Comment",
      open: false,
      state,
      stateModel: stateModelOf(state),
      count: null,
      contents: reply.contents ?? "",
      inReplyTo: parent.id,
      replyType: "reply",
      ...(reply.author !== undefined && { author: reply.author }),
    },
    options,
  );
}

function stateModelOf(state: string | null): NoteMarkup["stateModel"] {
  if (state === null) return null;
  return state === "Marked" || state === "Unmarked" ? "Marked" : "Review";
}
