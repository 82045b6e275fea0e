import type { Rect } from "@quorvel/core/geometry";
import { calibratedScale, makeScale, parseLengthText, parseScaleText } from "@quorvel/measure/scales";
import type { DrawingScales } from "./drawingScales";
import type { Talk } from "./talk";

/** Asks for the scale of a part of a page. */
export async function askPartScale(scales: DrawingScales, talk: Talk, page: number, box: Rect): Promise<void> {
  const typed = await talk.ask({ text: "Scale of this part, such as 1:50", field: "text", agree: "Set scale" });
  if (typed === null) return;
  const scale = parseScaleText(typed);
  if (scale) scales.setPart(page, box, scale);
  else talk.tell(`"${typed}" is not a scale.`);
}

/** Asks how long a line of so many points really is, and gives its page that scale. */
export async function askPageScale(scales: DrawingScales, talk: Talk, page: number, points: number): Promise<void> {
  const typed = await talk.ask({ text: "Real length of this line, such as 2.5 m", field: "text", agree: "Set scale" });
  if (typed === null) return;
  const metres = parseLengthText(typed, "m");
  const system = /['"]|\b(ft|in|yd|mi)/i.test(typed) ? "imperial" : "metric";
  const scale = metres && calibratedScale(points, metres, system);
  if (!scale) return talk.tell(`"${typed}" is not a length.`);
  scales.setPage(page, makeScale(scale.pageValue, scale.pageUnit, scale.worldValue, scale.worldUnit));
  talk.mention(`The scale of page ${page + 1} is ${scale.label}.`);
}
