import type { Matchline, MatchlineJoin } from "@app/model/measuring/rules/matchlines";
import type { MarkerPart, SheetName } from "@app/state/engine-access/operations/matchlines";
import { markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { transformWithPage } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { linkedPageOf } from "@quorvel/annotations/model/markupPages";
import { type Annotation, type MarkupOf, newId, systemClock } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { formatPdfDate } from "@quorvel/annotations/xfdf/elements/dates";
import { WHITE } from "@quorvel/core/geometry/colour";
import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { clamp, normaliseDegrees, roundTo } from "@quorvel/core/geometry/numbers";
import { midpoint, pointsEqual, subtractPoints } from "@quorvel/core/geometry/point";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { moveRect, rectCentre, transformRect } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { attributeOf } from "@quorvel/core/guardedXml";
import { linkToXfdf } from "@quorvel/core/links/linkRecord";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { fromTo } from "../../markups/attachedLinks";
import { addJoin, type JoinSide, joinTargetOf, mapAcrossJoin, matchlineSide } from "./joins";

const COLOUR: Colour = { r: 10, g: 108, b: 255, a: 1 };
const FONT_SIZE = 9;
const LETTER_WIDTH = 0.6;
const PADDING = 8;
const HEIGHT = 16;
const DISTANCE = 4;
const MAX_SHEET_NAME = 60;
/** From the upper left corner of the view to the point that it is to show, in points of paper. */
const INTO_VIEW = { right: 120, down: 160 } as const;

/** The attribute by which a link among the markers names its join. Stored in files: never renamed. */
const LINK_ATTRIBUTE = "quorvel-matchline";
const PARTS: readonly MarkerPart[] = ["line", "text", "link"];
const PART_OF_TYPE: { readonly [type in Annotation["type"]]?: MarkerPart } = {
  line: "line",
  freetext: "text",
  unknown: "link",
};

/** The name of a sheet, or its number where it has none. */
function sheetLabelOf(name: string, page: PageNumber): string {
  return name.trim().slice(0, MAX_SHEET_NAME) || String(page);
}

const NUMBERED = /^to sheet \d+$/;

function sheetTargetLabel(sheetName: SheetName, page: PageNumber): string {
  const label = sheetLabelOf(sheetName(page), page);
  return /^\d+$/.test(label) ? `to sheet ${label}` : `to ${label}`;
}

/** Beside the matchline, on the page; all as the reader sees it. */
export function markerLabelBox([start, end]: Matchline, label: string, page: Rect): Rect {
  const width = Math.ceil(label.length * FONT_SIZE * LETTER_WIDTH + PADDING);
  const right = Math.max(start.x, end.x) + DISTANCE;
  const left = Math.min(start.x, end.x) - DISTANCE - width;
  const x1 = Math.max(page.x1, Math.min(right + width > page.x2 ? left : right, page.x2 - width));
  const y1 = clamp(midpoint(start, end).y - HEIGHT / 2, page.y1, Math.max(page.y1, page.y2 - HEIGHT));
  return { x1, y1, x2: x1 + width, y2: y1 + HEIGHT };
}

/** What has to lie in the view's upper left corner so that people see a point, and what is round it. */
export function viewCornerFor(sheet: ReaderSpace, point: Point): Point {
  const { x, y } = transformPoint(sheet.fromPage, point);
  return transformPoint(sheet.toPage, { x: Math.max(0, x - INTO_VIEW.right), y: y + INTO_VIEW.down });
}

export interface MarkerPlace {
  readonly page: PageNumber;
  readonly sheetOf: (page: PageNumber, viewRotation?: number) => ReaderSpace;
  /** How far the view is turned in which the label stands upright. */
  readonly viewRotation?: number;
  readonly author: string;
  readonly sheetName: SheetName;
  readonly parts?: readonly MarkerPart[];
}

/** The markups that show a join on one of its sheets. */
export function matchlineMarkers(join: MatchlineJoin, place: MarkerPlace): Annotation[] {
  const { page, sheetOf, viewRotation, author, sheetName, parts = PARTS } = place;
  const side = matchlineSide(join, page);
  if (!side) return [];
  const label = sheetTargetLabel(sheetName, side.otherPage);
  const sheet = sheetOf(page, viewRotation);
  const [start, end] = side.line.map((point) => transformPoint(sheet.fromPage, point));
  const box = markerLabelBox([start, end], label, { x1: 0, y1: 0, x2: sheet.width, y2: sheet.height });
  const common = { page: page - 1, subject: "Matchline", colour: COLOUR, strokeWidth: 1, author };
  const marked = { ...common, data: { [MARKUP_DATA_KEYS.matchline]: join.id } };
  return parts.flatMap((part): Annotation[] => {
    if (part === "line") {
      const plain = { startEnding: "None", endEnding: "None", leader: null, caption: null } as const;
      const border = { style: "dashed", dashes: [6, 3] } as const;
      return [markupOnSheet(createAnnotation("line", { ...marked, ...plain, start, end, border }), sheet)];
    }
    if (part === "text") {
      const text = createAnnotation("freetext", {
        ...common,
        data: { ...marked.data, [MARKUP_DATA_KEYS.matchlineLabel]: label },
        box,
        rotation: 0,
        kind: "plain",
        callout: null,
        font: { family: "Helvetica", size: FONT_SIZE, colour: COLOUR },
        align: "centre",
        verticalAlign: "middle",
        autoSize: "none",
        fillColour: WHITE,
        intent: "FreeText",
        contents: label,
      });
      return [markupOnSheet(text, sheet)];
    }
    const target = joinTargetOf(join, page);
    if (!target) return [];
    const { x, y } = viewCornerFor(sheetOf(target.page), target.point);
    const at = { x: roundTo(x, 2), y: roundTo(y, 2), zoom: null };
    const rect = transformRect(sheet.toPage, box);
    const id = newId();
    const element = linkToXfdf(
      { id, page: page - 1, rect, target: { kind: "page", page: target.page - 1, at }, source: "markup" },
      [
        ["title", author],
        ["date", formatPdfDate(systemClock())],
        [LINK_ATTRIBUTE, join.id],
      ],
    );
    return [{ ...createAnnotation("unknown", { ...common, id, element }), rect }];
  });
}

/** The join that a marker belongs to; null for every other markup. */
export function joinIdOf(markup: Annotation): string | null {
  const stored = markup.data[MARKUP_DATA_KEYS.matchline];
  if (typeof stored === "string") return stored;
  return markup.type === "unknown" ? attributeOf(markup.element, LINK_ATTRIBUTE) : null;
}

interface MarkerSide extends JoinSide {
  readonly join: MatchlineJoin;
}

/** Finds the join of a marker as the marker's sheet sees it; null for what marks none of these joins there. */
function sideFinder(joins: readonly MatchlineJoin[]): (markup: Annotation) => MarkerSide | null {
  const byId = new Map(joins.map((join) => [join.id, join]));
  return (markup) => {
    const join = byId.get(joinIdOf(markup) ?? "");
    const side = join && matchlineSide(join, markup.page + 1);
    return side ? { ...side, join } : null;
  };
}

/**
 * Tells the page that a markup leads to: its own for a link, that of their link for the other markers of a matchline, or
 * that of its other line where somebody has deleted the link.
 */
export function pagesLedTo(markups: readonly Annotation[]): (markup: Annotation) => PageIndex | null {
  const keyOf = (markup: Annotation) => `${markup.page} ${joinIdOf(markup)}`;
  const links = markups.filter((markup) => linkedPageOf(markup) !== null && joinIdOf(markup) !== null);
  const pages = new Map(links.map((link) => [keyOf(link), linkedPageOf(link)]));
  const sideOf = sideFinder(withMarkedJoins([], markups));
  const pageBehind = (markup: Annotation) => {
    const side = sideOf(markup);
    return side && side.otherPage - 1;
  };
  return (markup) => linkedPageOf(markup) ?? pages.get(keyOf(markup)) ?? pageBehind(markup);
}

/** The drawing's joins with those that colleagues made in a session, which only their markers tell of. */
export function withMarkedJoins(
  joins: readonly MatchlineJoin[],
  markups: readonly Annotation[],
): readonly MatchlineJoin[] {
  const known = new Set(joins.map(({ id }) => id));
  const lines = markups.flatMap((markup) => {
    const id = markup.type === "line" ? joinIdOf(markup) : null;
    return markup.type === "line" && id !== null && !known.has(id) ? [{ id, markup }] : [];
  });
  let all = joins;
  for (const [id, ofJoin] of groupBy(lines, (line) => line.id)) {
    // Copies come last. They can be all that is left, on copies of a sheet: there they lie in the same place.
    const [from, ...others] = ofJoin.map(({ markup }) => markup);
    const isCopy = ({ start, end }: MarkupOf<"line">) => pointsEqual(start, from.start) && pointsEqual(end, from.end);
    const to = others.find((line) => line.page !== from.page && !isCopy(line));
    if (!to) continue;
    const ends = { fromLine: [from.start, from.end], toLine: [to.start, to.end] } as const;
    const join = { id, from: from.page + 1, to: to.page + 1, ...ends };
    if (mapAcrossJoin(join, join.from, from.start)) all = addJoin(all, join);
  }
  return all;
}

/** Markers that tell what a sheet was called before, with its present name or number. */
export function renamedMarkers(
  markups: readonly Annotation[],
  joins: readonly MatchlineJoin[],
  place: Omit<MarkerPlace, "page" | "parts" | "viewRotation">,
): Annotation[] {
  const sideOf = sideFinder(joins);
  return markups.flatMap((markup) => {
    const given = markup.data[MARKUP_DATA_KEYS.matchlineLabel];
    if (markup.type !== "freetext" || markup.contents !== given) return [];
    const side = sideOf(markup);
    if (!side) return [];
    const { join } = side;
    const label = sheetTargetLabel(place.sheetName, side.otherPage);
    if (label === given) return [];
    const page = markup.page + 1;
    const turn = normaliseDegrees(markup.rotation - place.sheetOf(page).turn);
    const own = { ...place, page, viewRotation: turn % 90 === 0 ? turn : 0, parts: ["text"] } as const;
    const boxFor = (name: SheetName) => {
      const [text] = matchlineMarkers(join, { ...own, sheetName: name });
      return (text as MarkupOf<"freetext">).box;
    };
    const [before, after] = [boxFor(() => given.replace(/^to (sheet (?=\d+$))?/, "")), boxFor(place.sheetName)];
    // It stays where a person has put it.
    const { x, y } = subtractPoints(rectCentre(markup.box), rectCentre(before));
    const data = { ...markup.data, [MARKUP_DATA_KEYS.matchlineLabel]: label };
    const renamed = updateAnnotation(markup, { contents: label, data, box: moveRect(after, x, y) });
    const isItsLink = (other: Annotation) =>
      other.type === "unknown" && other.page === markup.page && joinIdOf(other) === join.id;
    const way = fromTo(markup.rect, renamed.rect);
    return [renamed, ...markups.filter(isItsLink).map((link) => transformWithPage(link, way))];
  });
}

/**
 * Markers of earlier versions don't say what they were given to tell. Those that tell the right number learn it before
 * their sheets move.
 */
export function markersWithLabels(markups: readonly Annotation[]): Annotation[] {
  const sideOf = sideFinder(withMarkedJoins([], markups));
  return markups.flatMap((markup) => {
    const { data, contents } = markup;
    if (markup.type !== "freetext" || data[MARKUP_DATA_KEYS.matchlineLabel] !== undefined) return [];
    if (contents !== `to sheet ${sideOf(markup)?.otherPage}`) return [];
    return [updateAnnotation(markup, { data: { ...data, [MARKUP_DATA_KEYS.matchlineLabel]: contents } })];
  });
}

/** Markers of joins that are gone, on other pages than theirs, there twice, or with the number that a sheet had before. */
export function staleMarkerIds(
  markups: readonly Annotation[],
  joins: readonly MatchlineJoin[],
  sheetName: SheetName,
): string[] {
  const sideOf = sideFinder(joins);
  const seen = new Set<string>();
  return markups.flatMap((markup) => {
    const joinId = joinIdOf(markup);
    const part = PART_OF_TYPE[markup.type];
    if (joinId === null || !part) return [];
    const key = JSON.stringify([joinId, markup.page, part]);
    const side = sideOf(markup);
    const label = side ? sheetTargetLabel(sheetName, side.otherPage) : "";
    const isRenumbered = part === "text" && NUMBERED.test(markup.contents) && markup.contents !== label;
    const isStale = !side || seen.has(key) || isRenumbered;
    if (!isStale) seen.add(key);
    return isStale ? [markup.id] : [];
  });
}

export function missingMarkerParts(
  markups: readonly Annotation[],
  { id }: MatchlineJoin,
  page: PageNumber,
): MarkerPart[] {
  const there = markups.filter((markup) => markup.page === page - 1 && joinIdOf(markup) === id);
  return PARTS.filter((part) => !there.some(({ type }) => PART_OF_TYPE[type] === part));
}
