import {
  positiveNumber,
  refuseNumber,
  sizeAsDecimals,
  type TypedNumber,
  withoutThousands,
} from "@app/model/measuring/quantity-units/typedNumbers";
import { refuse } from "@app/model/refusal";
import type { SizeUnit } from "@app/state/panel-stores/typedSizes";

const MAX_OPENINGS_LENGTH = 400;
const MAX_OPENINGS = 50;
const OPENING = /^(\d+\.?\d*|\.\d+)(?:\s*[x×*]\s*(\d+\.?\d*|\.\d+))?$/i;
/** One opening, as those write it who put a comma before decimals. */
const ONE_OPENING = /^\d+(?:[.,]\d+)?(?:\s*[x×*]\s*\d+(?:[.,]\d+)?)?$/i;

/** Adds up openings as people type them: "0.9x2.1, 1.2 x 2.1", `2'8" x 6'8"` or plain areas. */
export function parseOpenings(text: string, unit: SizeUnit): TypedNumber {
  const refusal = refuse("Use width x height, e.g. 0.9x2.1");
  if (text.trim() === "") return { ok: true, value: 0 };
  const hasDecimalComma = text.split(/;|,\s/).some((part) => part.includes(",") && ONE_OPENING.test(part.trim()));
  if (hasDecimalComma) return refuse("Decimals take a point, e.g. 0.9x2.1"); // it would count as several openings
  const openings = text
    .split(/[,;]/)
    .map((opening) => opening.trim())
    .filter(Boolean);
  const isCountable = openings.length > 0 && openings.length <= MAX_OPENINGS;
  if (text.length > MAX_OPENINGS_LENGTH || !isCountable) return refusal;
  const areas = openings.map((opening) => {
    const sides = opening.split(/[x×*]/i);
    const [, width, height = "1"] = OPENING.exec(sides.length === 2 ? sidesAsDecimals(sides, unit) : opening) ?? [];
    return Number(width) * Number(height);
  });
  const isSound = areas.every((area) => area > 0 && Number.isFinite(area));
  return isSound ? { ok: true, value: areas.reduce((sum, area) => sum + area, 0) } : refusal;
}

const UNIT = /[^\d.,/\s½¼¾-]+/;

/** A unit that stands behind one side counts for both, as in "900 x 2100 mm". */
function sidesAsDecimals(sides: readonly string[], unit: SizeUnit): string {
  const shared = UNIT.exec(sides.join(" "))?.[0] ?? "";
  return sides.map((side) => sizeAsDecimals(UNIT.test(side) ? side : side + shared, unit)).join("x");
}

export function parseRise(text: string): TypedNumber {
  const typed = withoutThousands(text);
  const isNumber = /^[+-]?(?:\d+\.?\d*|\.\d+)$/.test(typed);
  return isNumber ? { ok: true, value: Number(typed) } : refuseNumber(text, "Enter a number (negative is a fall)");
}

/** The height of a wall or the depth of a volume. */
export function parseSize(text: string): TypedNumber {
  const value = positiveNumber(text);
  if (value !== null) return { ok: true, value };
  return refuseNumber(text, "Enter a number above 0");
}
