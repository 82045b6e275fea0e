import { type FontSpec, fontWeight } from "./fontSpec";

/** The faces that the application brings for what others lack; saved appearances have them too. */
const OWN_FACES = '"Noto Sans Arabic", "Noto Sans JP", "Noto Sans KR", "Noto Sans SC"';
const HELVETICA_STACK = `Helvetica, Arial, "Liberation Sans", "Nimbus Sans", "Nimbus Sans L", ${OWN_FACES}, sans-serif`;
const TIMES_STACK = `Times, "Times New Roman", "Liberation Serif", "Nimbus Roman", "Nimbus Roman No9 L", ${OWN_FACES}, serif`;
const COURIER_STACK = `Courier, "Courier New", "Liberation Mono", "Nimbus Mono PS", "Nimbus Mono L", ${OWN_FACES}, monospace`;

/** Faces of the same widths for the names that PDF files use. */
const CSS_FAMILY_STACKS: ReadonlyMap<string, string> = new Map([
  ["helvetica", HELVETICA_STACK],
  ["times", TIMES_STACK],
  ["times-roman", TIMES_STACK],
  ["courier", COURIER_STACK],
  ["calibri", `Calibri, Carlito, ${OWN_FACES}, sans-serif`],
  ["cambria", `Cambria, Caladea, ${OWN_FACES}, serif`],
]);

/** The font as CSS and a canvas write it. A family that already stands in quotes must come without them. */
export function cssFont(font: FontSpec): string {
  const style = font.italic ? "italic " : "";
  return `${style}${cssWeight(font)}${font.size}px ${cssFamily(font.family || "Helvetica")}`;
}

function cssWeight(font: FontSpec): string {
  if (Number.isFinite(font.weight)) return `${fontWeight(font)} `;
  return font.bold ? "bold " : "";
}

function cssFamily(family: string): string {
  const stack = CSS_FAMILY_STACKS.get(family.trim().toLowerCase());
  if (stack) return stack;
  return /[\s'"]/.test(family) && !family.includes(",") ? `"${family}"` : family;
}
