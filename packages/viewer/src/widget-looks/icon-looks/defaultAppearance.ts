/*
 * Picks the font, size and colour out of the beginning of a default appearance string with two
 * patterns. What is missing or malformed becomes null, or 0 for the size.
 */
import { clamp } from "@quorvel/core/geometry";
import { isComponent } from "./values";

/** What the default appearance of a form field says of its text. */
export interface DefaultAppearance {
  /** A resource name. */
  readonly fontName: string | null;
  /** 0 stands for a size that fits. */
  readonly size: number;
  readonly colour: readonly number[] | null;
}

const MAX_READ = 512;
const MAX_FONT_NAME = 64;
const MAX_SIZE = 72;

const FONT = /\/([^\s/()<>[\]{}%]+)\s+([-+.\d]+)\s+Tf\b/;
/**
 * Takes one to four operands before any of the operators; `colourOf` then checks that their number
 * suits the operator.
 */
const COLOUR = /(?<!\S)((?:[-+.\d]+\s+){1,4})(g|rg|k)\b/;
const COMPONENTS: Readonly<Record<string, number>> = { g: 1, rg: 3, k: 4 };

export function parseFieldAppearance(text: string): DefaultAppearance {
  const start = text.slice(0, MAX_READ);
  const [, name, size] = FONT.exec(start) ?? [];
  const [, operands, operator] = COLOUR.exec(start) ?? [];
  // "1.2.3" matches as a size but becomes NaN and so 0, while 100 is cut to 72.
  return {
    fontName: name?.slice(0, MAX_FONT_NAME) ?? null,
    size: clamp(Number(size) || 0, 0, MAX_SIZE),
    colour: operands === undefined ? null : colourOf(operands.trim().split(/\s+/).map(Number), operator),
  };
}

function colourOf(components: readonly number[], operator: string): readonly number[] | null {
  // "0.5 0.5 g" has two operands where `g` takes one, so it gives no colour.
  return components.length === COMPONENTS[operator] && components.every(isComponent) ? components : null;
}
