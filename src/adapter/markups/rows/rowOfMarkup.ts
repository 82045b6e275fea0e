/*
 * Builds the record by which the markup list shows one markup, from the markup itself and from
 * what the caller found to belong to it. A row is a snapshot: the open drawing, the status sets
 * and the author's name are read at the moment of making, so a later change of these shows only in
 * a row made anew. Group members that are measured become rows of their own inside the head's row,
 * by the same method called once more. Optional fields are left out when there is nothing to tell.
 */
import { cleanColumnValues } from "@app/model/custom-columns/columnValues";
import type { MarkupReaction, MarkupReply, MarkupRow } from "@app/model/markupRow";
import { readRunRef } from "@app/model/measuring/rules/runRef";
import { customStatuses } from "@app/model/review-statuses/statusPills";
import { appStore } from "@app/state/app-store/appStore";
import { hubStore } from "@app/state/hubStore";
import { markupListPosition } from "@quorvel/annotations/markup-list/markupListRow";
import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { readDynamicStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { carriesLabel } from "@quorvel/annotations/model/operations/labelAndComment";
import {
  readComment,
  readLayerName,
  readReviewStatus,
  readStatusHistory,
  statusHistoryKey,
} from "@quorvel/annotations/model/reviewData";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { richRunsIfSame } from "@quorvel/annotations/rich-text/runs/parseRuns";
import type { RichTextRun } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { richRunsOf } from "@quorvel/annotations/rich-text/runs/styledToRuns";
import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Colour, PageGeometry } from "@quorvel/core/geometry/geometry";
import { makePageView } from "@quorvel/core/geometry/page";
import { canEditMarkup } from "@quorvel/tools/selection/markupSelection";
import { geometryUnder } from "../../documents/lifecycle/sheets";
import type { Adapter } from "../../engine/adapter";
import { hexColourOf, inPoints, styleOfMarkup } from "../styles/styleOfMarkup";
import { shownSubject } from "../subjects";
import { isGroundPoint, kindOfMarkup } from "./markupKind";
import { measurementOf } from "./measurement";

/** What belongs to a markup's row beside the markup itself. */
export interface Belongings {
  /**
   * Passed on in the order given, so whoever fills this in has to sort them first. A row has this
   * list even when it is empty.
   */
  readonly replies: readonly MarkupReply[];
  /**
   * When this is empty the row has no such key at all.
   */
  readonly reactions: readonly MarkupReaction[];
  /** It is a caret with struck-out text beside it. */
  readonly headsReplacement: boolean;
  /** The others of its group. */
  readonly members: readonly Annotation[];
}

/**
 * Given to the rows of group members. As it names no members, the second call of markupRow finds
 * nothing to descend into and the nesting ends after one level.
 */
const NOTHING: Belongings = { replies: [], reactions: [], headsReplacement: false, members: [] };

/**
 * Null becomes an empty string, while 0 is a real time and becomes "1970-01-01T00:00:00.000Z". A
 * number beyond the range of Date makes toISOString throw.
 */
function isoTime(time: number | null): string {
  return time === null ? "" : new Date(time).toISOString();
}

/** Some programs tell of a markup only when it was changed last. */
export function madeAt({ createdAt, modifiedAt }: Annotation): string {
  return isoTime(createdAt ?? modifiedAt);
}

export function markupRow(adapter: Adapter, markup: Annotation, belongings: Belongings): MarkupRow {
  const { data, contents, createdAt, modifiedAt, id } = markup;
  const { replies, reactions, headsReplacement } = belongings;
  const { state } = adapter;
  // Null while no drawing is open, as in a preview; style and ownership are then worked out
  // without a store.
  const store = state.doc?.mk?.store ?? null;
  const kind = kindOfMarkup(markup, headsReplacement);
  const sheet = geometryUnder(adapter, markup);
  const props = styleOfMarkup(markup, store, sheet);
  const measurement = measurementOf(adapter, markup, kind);
  // The key joins the markup's id with the change, so the same change on another markup is looked
  // up separately.
  const isOwn = (change: Parameters<typeof statusHistoryKey>[1]) =>
    state.recordedHistory.has(statusHistoryKey(id, change));
  // The row keeps what these sets say now. That is why publishing drops its kept rows once the
  // list of sets is another object.
  const customStatus = customStatuses(data[MARKUP_DATA_KEYS.statuses], hubStore.get().statusModels);
  const columns = cleanColumnValues(data[MARKUP_DATA_KEYS.columns]);
  const rich = richOf(markup);
  const run = readRunRef(data[MARKUP_DATA_KEYS.run]);
  const stamp = markup.type === "stamp" ? readDynamicStamp(data) : null;
  const measuredMembers = measuredAmong(belongings.members, markup).map((member) =>
    markupRow(adapter, member, NOTHING),
  );
  const isLayerHidden = !!state.doc?.layerHidden.has(id);
  // Markups count pages from 0 and rows from 1. Either time stands in for the other, so one known
  // time fills both fields. Where the contents carry a label, the words a person wrote are read
  // from the data instead.
  return {
    id,
    kind,
    subject: subjectOf(markup),
    page: markup.page + 1,
    author: markup.author ?? "",
    created: madeAt(markup),
    modified: isoTime(modifiedAt ?? createdAt),
    status: readReviewStatus(data[MARKUP_DATA_KEYS.status]),
    layer: readLayerName(data[MARKUP_DATA_KEYS.layer]),
    color: opaqueHex(markup.colour) ?? "#000000",
    contents: carriesLabel(markup) ? readComment(data[MARKUP_DATA_KEYS.comment]) : contents,
    replies,
    ...(reactions.length > 0 && { reactions }),
    statusHistory: readStatusHistory(data[MARKUP_DATA_KEYS.history], isOwn),
    locked: markup.flags.locked,
    ...(stamp && { stampStatus: stamp.status }),
    ...(isLayerHidden && { layerHidden: true as const, ...adapter.hidingLayerName(id) }),
    style: rowStyle(markup, props?.cloudFill, sheet?.userUnit),
    ...(rich && rich.length > 0 && { rich }),
    ...(customStatus.length > 0 && { customStatus }),
    ...(columns && { columns }),
    ...(data[MARKUP_DATA_KEYS.source] === "revit" && { fromRevit: true as const }),
    ...(!isMine(markup, store) && { notMine: true as const }),
    ...(props && { props }),
    ...(run && { run }),
    place: placeOf(markup, sheet),
    ...(measurement && { measurement }),
    ...(measuredMembers.length > 0 && { measuredMembers }),
  };
}

/** Of count markers the first one tells of all: they are told with the head when that is one of them. */
function measuredAmong(members: readonly Annotation[], head: Annotation): readonly Annotation[] {
  // When no marker is found this is undefined, which equals no member. Under a square with
  // measured polygons a and b and unmeasured markers c and d, the result is a, b and c.
  const marker = isCountMarker(head) ? undefined : members.find(isCountMarker);
  return members.filter((member) => member.measure !== null || member === marker);
}

/**
 * The order decides: a subject fit to show wins, then the fixed word for a ground point, then the
 * count group of a text markup. What is left gets an empty string.
 */
function subjectOf(markup: Annotation): string {
  const shown = shownSubject(markup.subject, markup.measure !== null, !markup.toolName);
  if (shown) return shown;
  if (isGroundPoint(markup)) return "Point";
  return markup.type === "text" ? (markup.count?.group ?? "") : "";
}

/**
 * Callers treat null differently: the row's colour falls back to black, while a fill stays null
 * and so tells of no fill.
 */
function opaqueHex(colour: Colour): string | null {
  return isTransparent(colour) ? null : hexColourOf(colour);
}

/**
 * A missing sheet passes undefined, so the user unit becomes 1. A cloud's own fill goes before the
 * markup's fill colour, and types without a font report 12 and Inter.
 */
function rowStyle(markup: Annotation, cloudFill: string | undefined, userUnit = 1): MarkupRow["style"] {
  const { strokeWidth, opacity, fillColour, border, type } = markup;
  const hasEnds = markup.type === "line" || markup.type === "polyline";
  return {
    width: inPoints(strokeWidth, userUnit),
    opacity,
    fill: cloudFill ?? opaqueHex(fillColour),
    fontSize: type === "freetext" ? inPoints(markup.font.size, userUnit) : 12,
    fontFamily: type === "freetext" ? markup.font.family : "Inter",
    dashed: border.style === "dashed",
    startArrow: hasEnds && markup.startEnding !== "None",
    endArrow: hasEnds && markup.endEnding !== "None",
  };
}

/**
 * Free text is asked first, so the test for a measure never reaches it. Null and an empty list
 * come to the same: the row has no rich text.
 */
function richOf(markup: Annotation): readonly RichTextRun[] | null {
  if (markup.type === "freetext") return richRunsOf(markup);
  return markup.measure ? null : richRunsIfSame(markup.contents, markup.richContents);
}

/** Whether the user may change it, were it not locked. */
function isMine(markup: Annotation, store: AnnotationStore | null): boolean {
  // A blank author name counts as no user, because the trimmed empty string turns into null.
  const user = store?.currentUser ?? (appStore.get().author.trim() || null);
  // The lock is lifted in a copy only. A locked markup of the user's own is thus not reported as
  // somebody else's; the row tells of the lock in its own field.
  return canEditMarkup({ ...markup, flags: { ...markup.flags, locked: false } }, { ...store?.rights, user });
}

/**
 * Without a sheet the position is worked out from the rectangle alone, with null for the view.
 */
function placeOf({ rect }: Annotation, sheet: PageGeometry | null): MarkupRow["place"] {
  return markupListPosition({ rect }, sheet && makePageView(sheet, { zoom: sheet.userUnit }));
}
