import { MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { MarkupData } from "@quorvel/annotations/model/markupRecord";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { SpaceInfo } from "./spaceAnalysis";

const MAX_NAME = 120;
const MAX_NUMBER = 40;
const MAX_COUNTED = 1_000_000;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they break the lines of labels and tables.
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/g;

function cleaned(text: unknown, maxLength: number): string {
  return typeof text === "string" ? text.replace(CONTROL_CHARACTERS, "").slice(0, maxLength) : "";
}

/** Null for a markup that is no space. */
export function spaceOf(data: MarkupData): SpaceInfo | null {
  const stored = data[MEASURING_KEYS.space];
  if (!isPlainObject(stored)) return null;
  return { name: cleaned(stored.name, MAX_NAME).trim(), number: cleaned(stored.number, MAX_NUMBER).trim() };
}

/** The data of a markup as a space; null makes it a plain outline again. */
export function withSpace(data: MarkupData, space: SpaceInfo | null): MarkupData {
  const { [MEASURING_KEYS.space]: _, ...others } = data;
  if (!space) return others;
  const record = { name: cleaned(space.name, MAX_NAME), number: cleaned(space.number, MAX_NUMBER) };
  return { ...others, [MEASURING_KEYS.space]: record };
}

/** One more than the highest number among the texts. */
export function nextNumber(texts: readonly string[]): number {
  const numbers = texts.map((text) => Number.parseInt(text, 10)).filter((value) => value > 0 && value < MAX_COUNTED);
  return numbers.reduce((highest, value) => Math.max(highest, value), 0) + 1;
}
