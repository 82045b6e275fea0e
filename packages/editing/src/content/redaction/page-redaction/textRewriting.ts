/*
 * Turns an operator that shows text into at most one TJ that lacks the removed glyphs. shownParts
 * brings the operands to one list of strings and numbers, withoutGlyphs cuts the strings at
 * removed glyphs, and ShownParts gathers the pieces and gaps in order. What linesBefore returns
 * goes in front.
 */
import type { PlacedText } from "../../stream/interpreter";
import {
  type ContentOp,
  finiteOr,
  isArrayOperand,
  isStringOperand,
  type Operand,
} from "../../stream/operations/contentOp";

/** Smaller numbers move nothing that can be seen. */
const SMALLEST_MOVE = 1e-9;

/** The operations that show a text without some of its glyphs, and leave the others where they are. */
export function withoutGlyphs(operation: ContentOp, text: PlacedText, removed: ReadonlySet<number>): ContentOp[] {
  const { size, scale, font } = text.state;
  const unit = font.vertical ? size : size * scale;
  const shown = new ShownParts();
  // Runs on across the parts, since `removed` holds indexes into all glyphs of the text. The loop
  // below needs them in the order of their parts.
  let glyph = 0;
  for (const [part, value] of shownParts(operation).entries()) {
    if (typeof value === "number") shown.move(value);
    if (!isStringOperand(value)) continue;
    let kept: number[] = [];
    const finish = () => {
      if (kept.length > 0) shown.values.push({ ...value, bytes: Uint8Array.from(kept) });
      kept = [];
    };
    for (; text.glyphs[glyph]?.part === part; glyph++) {
      const { offset, length, advance } = text.glyphs[glyph];
      if (!removed.has(glyph)) kept.push(...value.bytes.subarray(offset, offset + length));
      else {
        finish();
        // TJ subtracts thousandths of the font size, so an advance of 6 at size 12 and scale 1
        // becomes -500, which moves what follows right by 6.
        if (unit !== 0) shown.move((font.vertical ? 1000 : -1000) * (advance / unit));
      }
    }
    finish();
  }
  const values = shown.values
    .filter((value) => typeof value !== "number" || Math.abs(value) > SMALLEST_MOVE)
    .map((value) => (typeof value === "number" ? Math.floor(value * 1000 + 0.5) / 1000 : value));
  // Line and spacing changes stay even if no glyph does, because later text depends on them.
  return [...linesBefore(operation), ...(values.length > 0 ? [{ op: "TJ", args: [values] }] : [])];
}

class ShownParts {
  readonly values: Operand[] = [];

  move(distance: number): void {
    // Neighbouring gaps become one number: 20 and then -500 give -480.
    const last = this.values.at(-1);
    if (typeof last === "number") this.values.splice(-1, 1, last + distance);
    else this.values.push(distance);
  }
}

/** The texts and gaps that an operator shows. */
export function shownParts({ op, args }: ContentOp): readonly Operand[] {
  if (op === "TJ") return isArrayOperand(args[0]) ? args[0] : [];
  return op === '"' ? args.slice(2, 3) : args.slice(0, 1);
}

/** What an operator does before it shows its text. */
export function linesBefore({ op, args }: ContentOp): ContentOp[] {
  const nextLine: ContentOp = { op: "T*", args: [] };
  if (op === "'") return [nextLine];
  if (op !== '"') return [];
  return [{ op: "Tw", args: [finiteOr(args[0])] }, { op: "Tc", args: [finiteOr(args[1])] }, nextLine];
}
