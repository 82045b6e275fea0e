import { readLegendSettings, writeLegendSettings } from "@app/markuplist/legend/legendSettings";
import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import { LEGEND_TABLE_KEY, MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { subtractPoints } from "@quorvel/core/geometry/point";
import { rectCentre, rectFromPoints } from "@quorvel/core/geometry/rect";
import { isPlainObject } from "@quorvel/core/plainObject";

/**
 * Legends and the labels of spaces follow other markups: everybody's window writes them anew as soon as somebody draws, which is
 * nobody's change. Gives one without all of that, with what people have chosen for it; null for other markups.
 */
export function asChosen(markup: Annotation): Annotation | null {
  return legendAsChosen(markup) ?? spaceLabelAsChosen(markup);
}

function legendAsChosen(markup: Annotation): Annotation | null {
  const { [LEGEND_TABLE_KEY]: table, [MEASURING_KEYS.legend]: stored, ...data } = markup.data;
  const settings = markup.type === "stamp" && table !== undefined ? readLegendSettings(stored) : null;
  if (markup.type !== "stamp" || !settings) return null;
  // The page is the legend's own, which is another for people who have put pages in before it.
  const chosen = { ...data, [MEASURING_KEYS.legend]: writeLegendSettings({ ...settings, page: 1 }, "") };
  // It grows from the corner at which it begins.
  return { ...markup, ...placedAt(boxCorners(markup.box, markup.rotation)[3]), contents: "", data: chosen };
}

function spaceLabelAsChosen(markup: Annotation): Annotation | null {
  const { [MEASURING_KEYS.spaceLabel]: label, ...data } = markup.data;
  if (markup.type !== "freetext" || !isPlainObject(label) || !Array.isArray(label.at)) return null;
  const [x, y] = label.at.map(Number);
  const { at: _, text: __, ...chosen } = label;
  return {
    ...markup,
    // How far somebody has moved it aside.
    ...placedAt(subtractPoints(rectCentre(markup.box), { x: x!, y: y! })),
    ...{ contents: "", richContents: null, data: { ...data, [MEASURING_KEYS.spaceLabel]: chosen } },
  };
}

function placedAt({ x, y }: Point) {
  const box = rectFromPoints([{ x: Math.round(x), y: Math.round(y) }]);
  return { box, rect: box };
}
