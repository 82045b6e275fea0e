/*
 * Turns the markup rows of a drawing into items with a place and a value, and has them shared out
 * between the spaces. readSpaceMarkups first separates the spaces from the other markups. Those
 * others go through two passes, one for measurements and one for count markers and stamps, and the
 * joined list goes to zoneShares. The passes exclude each other, so that no markup is told both as
 * a measurement and as a count.
 */
import type { MarkupRow, MeasurementKind } from "@app/model/markupRow";
import { measureLabelOf } from "@app/model/measuring/rules/totals";
import { ellipsePoints, standingPoint } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { arcPoints } from "@quorvel/annotations/geometry/paths/arcPaths";
import { bulgedPolylinePath, bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { flattenPath } from "@quorvel/annotations/geometry/paths/path";
import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { cutoutRings } from "@quorvel/annotations/model/operations/takeoff";
import type { Point } from "@quorvel/core/geometry/geometry";
import { type ListedMarkup, measuresOfEach, readSpaceMarkups } from "../analysis/spaceMarkups";
import { outlineOf } from "../analysis/spaceOutlines";
import type { ZoneShares } from "./zoneInfo";
import { type ZoneGeometry, type ZoneItem, zoneShares } from "./zoneShares";

/**
 * Holds for counted items alone; measurements aren't capped. With 30,001 counted items the last
 * one is dropped and the result is marked as limited.
 */
const MAX_COUNTED = 30_000;
const CIRCLE_POINTS = 64;
/** They measure something at one place. */
const AT_A_POINT: readonly MeasurementKind[] = ["count", "radius", "diameter", "angle"];

/** The measurements of the drawing in front, parted between its spaces. */
export function readZoneShares(rows: readonly MarkupRow[], leftOut?: ReadonlySet<string>): ZoneShares {
  const { spaces, others, isLimited } = readSpaceMarkups(rows, leftOut);
  const counted = countItems(others);
  const measured = others.flatMap((listed) => measuredItem(listed) ?? []);
  const shares = zoneShares(spaces, [...measured, ...counted.slice(0, MAX_COUNTED)]);
  return isLimited || counted.length > MAX_COUNTED ? { ...shares, limited: true } : shares;
}

/** Null for what isn't measured, and for count markers, which are told one by one. */
function measuredItem({ markup, row }: ListedMarkup): ZoneItem | null {
  const measurement = row?.measurement;
  // A value that is NaN or infinite would spoil every total it is added to, so such a measurement
  // gives no item.
  if (!measurement || !Number.isFinite(measurement.value) || isCountMarker(markup)) return null;
  const { kind, scale, unit, value } = measurement;
  return {
    ...{ id: markup.id, page: markup.page, subject: row.subject.trim() || "(no subject)" },
    ...{ measureLabel: measureLabelOf(kind), scale, unit, value },
    geometry: geometryOf(markup, kind),
  };
}

function geometryOf(markup: Annotation, kind: MeasurementKind): ZoneGeometry {
  const atCentre: ZoneGeometry = { kind: "point", point: standingPoint(markup) };
  // The kind goes before the shape: a radius measured on a circle lies at one point, though the
  // circle has an outline that could be cut.
  if (AT_A_POINT.includes(kind)) return atCentre;
  const path = openPathOf(markup);
  // An open path with fewer than two points has no length to part, so it stands as a point.
  if (path) return path.length < 2 ? atCentre : { kind: "path", points: path };
  const outline =
    markup.type === "circle" ? ellipsePoints(markup.box, CIRCLE_POINTS, markup.rotation) : outlineOf(markup);
  if (!outline) return atCentre;
  // The outline must come first, as zoneShares takes the first ring for the centre and the others
  // for holes.
  if (kind === "area" || kind === "volume") return { kind: "area", rings: [outline, ...cutoutRings(markup)] };
  // The first point is repeated to close the ring: four corners become five points, so that the
  // last side is parted, too.
  return { kind: "path", points: [...outline, outline[0]] };
}

function openPathOf(markup: Annotation): readonly Point[] | null {
  if (markup.type === "line") return [markup.start, markup.end];
  if (markup.type === "arc") return arcPoints(markup.points);
  if (markup.type !== "polyline") return null;
  const bulges = bulgesOf(markup);
  return bulges ? flattenPath(bulgedPolylinePath(markup.points, bulges))[0] : markup.points;
}

/** Each count marker and each stamp counts where it stands. A marker goes by the name of its group. */
function countItems(listed: readonly ListedMarkup[]): ZoneItem[] {
  const names = new Map<string, string>();
  // The names are gathered in a pass of their own, because a marker may come in the list before
  // the one it replies to.
  for (const { markup, row } of listed) {
    if (isCountMarker(markup)) names.set(markup.id, row?.subject.trim() || markup.count.group || "Count");
  }
  return listed.flatMap(({ markup, row }): ZoneItem[] => {
    const isCounted = isCountMarker(markup);
    // A stamp with a measurement belongs to measuredItem and would be told twice if it were
    // counted here.
    if (!isCounted && (markup.type !== "stamp" || row?.measurement)) return [];
    // A marker takes the name of the one it replies to, or its own if that one isn't in the list.
    // The lookup of its own name can't fail, since the loop above named each count marker.
    const subject = isCounted
      ? (names.get(markup.inReplyTo ?? "") ?? names.get(markup.id)!)
      : (row?.subject ?? markup.subject ?? "").trim() || "Stamp";
    const { id, page } = markup;
    const geometry: ZoneGeometry = { kind: "point", point: standingPoint(markup) };
    const item: ZoneItem = { id, page, subject, measureLabel: "Count", scale: "", unit: "ea", value: 1, geometry };
    // The measures of a marker become further items at the same place. Their fields go over those
    // of the count, and the label is added to the id to tell them apart from it.
    const measures = isCounted ? measuresOfEach(markup) : [];
    return [
      item,
      ...measures.map(({ label, ...each }) => ({ ...item, ...each, id: `${id} ${label}`, measureLabel: label })),
    ];
  });
}
