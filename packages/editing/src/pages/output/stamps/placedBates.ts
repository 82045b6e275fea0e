import type { PageNumber } from "@quorvel/core/pageCounting";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { type DrawnStamp, drawnStamps, positionOf } from "./drawnStamps";
import {
  type BatesNumbering,
  type NormalLook,
  STAMP_POSITIONS,
  type StampMargins,
  type StampPosition,
} from "./stampSpec";
import { batesNumber } from "./stampTexts";
import { typedLook, typedMargins, typedText } from "./typedStamp";

/** The Bates numbers that stand on a drawing, as they were chosen. */
interface PlacedBates {
  readonly numbering: Required<BatesNumbering>;
  readonly position: StampPosition;
  readonly look: NormalLook;
  /** Null where nobody can tell. */
  readonly margins: StampMargins | null;
  /** Those that the numbers run through. */
  readonly pages: readonly PageNumber[];
}

/** Null without any, and where they can't be read. */
export async function readPlacedBates(bytes: Uint8Array): Promise<PlacedBates | null> {
  const document = await loadPdf(bytes);
  const numbers = drawnStamps(document, "Bates").flatMap((stamp) => numberOn(stamp) ?? []);
  const [first, second] = numbers;
  const numbering = first && numberingIn(first.text, second?.text);
  if (!numbering) return null;
  const pages: PageNumber[] = [];
  for (const { page, text } of numbers) if (text === batesNumber(numbering, pages.length)) pages.push(page);
  const { position, look, margins } = first;
  return { numbering, position, look, margins, pages };
}

function numberOn({ page, sheet, typed, lines: [line] }: DrawnStamp) {
  const position = STAMP_POSITIONS.find((known) => known === typed?.position);
  if (typed && position) {
    const { text, look, margins } = typed;
    return { page, text: typedText(text), position, look: typedLook(look), margins: typedMargins(margins) };
  }
  return line ? { page, text: line.text, position: positionOf(line, sheet), look: line.look, margins: null } : null;
}

const MAX_DIGITS = 15;

/** The digits that count are those that are one more on the next page; without one, the most that stand together. */
function numberingIn(text: string, next: string | undefined): Required<BatesNumbering> | null {
  const ways = [...text.matchAll(/\d+/g)].flatMap(({ 0: { length }, index }) => {
    const from = index + Math.max(0, length - MAX_DIGITS);
    return Array.from({ length: index + length - from }, (_, less) => {
      const end = index + length - less;
      const [prefix, number, suffix] = [text.slice(0, from), text.slice(from, end), text.slice(end)];
      return { prefix, start: Number(number), digits: number.length, suffix };
    });
  });
  ways.reverse().sort((one, other) => other.digits - one.digits);
  return ways.find((way) => batesNumber(way, 1) === next) ?? ways[0] ?? null;
}
