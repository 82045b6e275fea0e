import { DYNAMIC_STAMP_KEY, PAPER_POINT_KEY, TEXT_POINT_KEY } from "../dataKeys";
import type { Annotation, MarkupType } from "../markupRecord";

const LEAST_POINT = 0.001;

/** Kinds of markups whose look has sizes on paper, or limits of such sizes, that their record doesn't tell. */
const SIZED_ON_PAPER: ReadonlySet<MarkupType> = new Set<MarkupType>([
  ...(["freetext", "stamp", "underline", "strikeout", "squiggly"] as const),
  ...(["square", "circle", "polygon", "line", "polyline", "arc"] as const),
]);

type Data = Annotation["data"];

function pointIn(data: Data, key: string): number {
  const point = data[key];
  return typeof point === "number" && point >= LEAST_POINT && point <= 1 / LEAST_POINT ? point : 1;
}

/** How many units of its page a point of paper is, for the room in a text box and for a filled-in stamp. */
export function textPointOf({ data }: Pick<Annotation, "data">): number {
  return pointIn(data, TEXT_POINT_KEY);
}

/** The same for all other sizes. Markups of earlier versions don't tell it, and keep the look that they had. */
export function paperPointOf({ data }: Pick<Annotation, "data">): number {
  return pointIn(data, PAPER_POINT_KEY);
}

/** The data of a markup that is made or styled on a page of this unit. On a plain one they need no word of it. */
export function withPaperPoint(type: MarkupType, data: Data, userUnit: number): Data {
  const { [TEXT_POINT_KEY]: _, [PAPER_POINT_KEY]: __, ...others } = data;
  if (userUnit === 1 || !SIZED_ON_PAPER.has(type)) return others;
  const hasText = type === "freetext" || type === "stamp";
  const point = 1 / userUnit;
  return { ...others, [PAPER_POINT_KEY]: point, ...(hasText && { [TEXT_POINT_KEY]: point }) };
}

/** The data of a markup that is drawn so many times as large. */
export function withScaledPoint({ type, data }: Pick<Annotation, "type" | "data">, factor: number): Data {
  const hasText = type === "freetext" || DYNAMIC_STAMP_KEY in data;
  const keys = [...(hasText ? [TEXT_POINT_KEY] : []), ...(SIZED_ON_PAPER.has(type) ? [PAPER_POINT_KEY] : [])];
  return keys.reduce((scaled: Data, key) => {
    const { [key]: _, ...others } = scaled;
    const point = pointIn(data, key) * factor;
    return Math.abs(point - 1) < 1e-9 ? others : { ...others, [key]: point };
  }, data);
}
