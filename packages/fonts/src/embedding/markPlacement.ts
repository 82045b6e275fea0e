import { hbMarkOrder } from "../arabic/shaping/markOrder";
import { STACKED_MARK_CODES } from "../arabic/shaping/privateCodes";
import { BASE_ANCHORS, BASE_ANCHORS_PACKED, MARK_ANCHORS } from "../arabic/tables/anchors.generated";
import { FEH_BELOW_ANCHORS, FEH_BELOW_MARKS, STACKED_MARK_ANCHORS } from "../arabic/tables/markAdjustments";
import type { EmbeddedFace } from "./faces/embeddedFace";
import { markToMarkMoves, STACKED_UNIT_CODES } from "./markToMark";

/** What placing marks needs of an embedded face. */
export type MarkFace = Pick<EmbeddedFace, "advance" | "inkMiddle" | "inkBox" | "take" | "release"> & {
  readonly program: Pick<EmbeddedFace["program"], "postScriptName" | "unitsPerEm">;
};

/** How a run is drawn so that its marks sit on their letters; all figures are thousandths of an em. */
export interface MarkMoves {
  /** For each character, how far the pen goes back after it, as in a TJ array. */
  readonly moves: readonly number[];
  /** For each character, its height above the baseline. */
  readonly rises: readonly number[];
  /** Index to the text that is drawn in place of the character. */
  readonly draw: ReadonlyMap<number, string>;
}

const SHADDA = 0x651;
const PARTNERS: ReadonlyMap<number, "kasra" | "kasratan"> = new Map([
  [0x650, "kasra"],
  [0x64d, "kasratan"],
]);

/** How far a shadda and the mark stacked with it stand above the shadda's own place, in font units. */
const STACKED_RISES = { kasra: { shadda: 178, partner: 773 }, kasratan: { shadda: 250, partner: 878 } } as const;

const ABOVE_CLASS = 0;
const BELOW_CLASS = 4;
/** The small high marks of the Quran, which hang over spaces. */
const SPACE_MARK_CLASS = 9;

/** The least room between marks that are stacked by their ink. */
const MARK_STACK_GAP = 15;

/** A mark's code and where its origin stands from its letter's, in thousandths of an em. */
interface Placed {
  readonly code: number;
  dx: number;
  rise: number;
  /** Whether it hangs from another mark. */
  byMark: boolean;
}

interface PlacedMark extends Placed {
  /** In the run. */
  readonly index: number;
  /** What is drawn: the empty text for a mark that another glyph shows. */
  text: string;
  /** Whether the font has an anchor for it. */
  readonly byAnchor: boolean;
}

interface Cluster {
  readonly base: string;
  readonly marks: { readonly index: number; readonly char: string }[];
}

/**
 * Where the combining marks of a run go, null when none of them moves. With Noto Sans Arabic they are placed by that
 * font's own anchors, as a browser places them; with any other face they are centred on their letter's ink and stacked.
 */
export function markMoves(face: MarkFace, chars: readonly string[]): MarkMoves | null {
  const { postScriptName, unitsPerEm } = face.program;
  const anchorScale = postScriptName.startsWith("NotoSansArabic") ? 1000 / unitsPerEm : null;
  const moves = chars.map(() => 0);
  const rises = chars.map(() => 0);
  const draw = new Map<number, string>();
  let isPlaced = false;

  for (const cluster of clustersOf(chars)) {
    const baseAdvance = face.advance(cluster.base);
    for (const { index, dx, rise, text } of placeMarks(face, cluster, anchorScale)) {
      isPlaced = true;
      if (text !== chars[index]) draw.set(index, text);
      if (text === "") continue;
      // The pen stands at the letter's end before the mark, and goes back there after it.
      const shift = dx - baseAdvance;
      moves[index - 1]! -= shift;
      moves[index]! += shift + face.advance(text);
      rises[index] = rise;
    }
  }
  if (!isPlaced) return null;
  moveBeforeUndrawn(moves, draw);
  return { moves, rises, draw };
}

/** Every letter that marks follow. */
function clustersOf(chars: readonly string[]): Cluster[] {
  const clusters: Cluster[] = [];
  chars.forEach((char, index) => {
    if (!/^\p{Mn}$/u.test(char)) clusters.push({ base: char, marks: [] });
    else clusters.at(-1)?.marks.push({ index, char });
  });
  return clusters.filter(({ marks }) => marks.length > 0);
}

/** A character that isn't drawn ends no string, so its move belongs to the one before it. */
function moveBeforeUndrawn(moves: number[], draw: ReadonlyMap<number, string>): void {
  for (let i = moves.length - 1; i > 0; i--) {
    if (draw.get(i) !== "") continue;
    moves[i - 1]! += moves[i]!;
    moves[i] = 0;
  }
}

function placeMarks(face: MarkFace, cluster: Cluster, anchorScale: number | null): PlacedMark[] {
  const marks = cluster.marks.map(({ index, char }) => firstPlace(face, cluster.base, index, char, anchorScale));
  let pair: StackedPair | null = null;
  if (anchorScale !== null) {
    const order = hbMarkOrder(cluster.marks.map(({ char }) => codeOf(char)));
    const ordered = order.map((i) => marks[i] ?? null);
    pair = stackShadda(face, marks, ordered, anchorScale);
    attachMarks(ordered, pair, anchorScale);
    if (pair) drawAsOneGlyph(face, pair);
  }
  const placed = marks.filter((mark) => mark !== null);
  const drawn = placed.filter(({ text }) => text !== "");
  stackByInk(face, drawn, pair);
  return placed;
}

function codeOf(char: string): number {
  return char.codePointAt(0) ?? 0;
}

/** Null for a mark without ink, which stays where it stands. */
function firstPlace(
  face: MarkFace,
  base: string,
  index: number,
  char: string,
  anchorScale: number | null,
): PlacedMark | null {
  const middle = face.inkMiddle(char);
  if (middle === null) return null;
  const code = codeOf(char);
  const anchor = anchorScale === null ? undefined : MARK_ANCHORS[code];
  const mark = { index, code, text: char, rise: 0, byAnchor: anchor !== undefined, byMark: false };
  if (anchor && anchorScale !== null) {
    const [anchorClass, x, y] = anchor;
    const point = baseAnchor(codeOf(base), code, anchorClass);
    if (point) return { ...mark, dx: (point[0] - x) * anchorScale, rise: (point[1] - y) * anchorScale };
    if (anchorClass === SPACE_MARK_CLASS) return { ...mark, dx: 0 };
  }
  return { ...mark, dx: (face.inkMiddle(base) ?? face.advance(base) / 2) - middle };
}

type AnchorPoint = readonly [x: number, y: number];

function baseAnchor(base: number, mark: number, anchorClass: number): AnchorPoint | null {
  const special = anchorClass === BELOW_CLASS && FEH_BELOW_MARKS.has(mark) ? FEH_BELOW_ANCHORS[base] : undefined;
  return special ?? usualBaseAnchor(base, anchorClass);
}

/** Where marks of a class stand at a letter, in font units, whichever mark it is. */
export function usualBaseAnchor(base: number, anchorClass: number): AnchorPoint | null {
  const packed = packedBaseAnchor(base, anchorClass);
  if (packed) return packed;
  const anchor = BASE_ANCHORS[base]?.find(([candidate]) => candidate === anchorClass);
  return anchor ? [anchor[1], anchor[2]] : null;
}

let packedAnchors: ReadonlyMap<number, readonly (AnchorPoint | null)[]> | null = null;

/** The anchor above (class 0) or below (class 4) a letter, in font units, from the packed table. */
function packedBaseAnchor(code: number, anchorClass: number): AnchorPoint | null {
  if (anchorClass !== ABOVE_CLASS && anchorClass !== BELOW_CLASS) return null;
  packedAnchors ??= unpackAnchors();
  return packedAnchors.get(code)?.[anchorClass === ABOVE_CLASS ? 0 : 1] ?? null;
}

function unpackAnchors(): Map<number, readonly (AnchorPoint | null)[]> {
  const entries = BASE_ANCHORS_PACKED.split(";").map((entry): [number, (AnchorPoint | null)[]] => {
    const [code = "", numbers = ""] = entry.split(":");
    const [aboveX, aboveY, belowX, belowY] = numbers.split(",");
    const point = (x?: string, y?: string): AnchorPoint | null => (x && y ? [Number(x), Number(y)] : null);
    return [Number.parseInt(code, 16), [point(aboveX, aboveY), point(belowX, belowY)]];
  });
  return new Map(entries);
}

/** A shadda and the kasra or kasratan that stands under it, above the letter. */
interface StackedPair {
  readonly shadda: PlacedMark;
  readonly partner: PlacedMark;
  readonly kind: "kasra" | "kasratan";
  /** The one glyph that draws both. */
  readonly unit: Placed;
}

function stackShadda(
  face: MarkFace,
  marks: readonly (PlacedMark | null)[],
  ordered: readonly (PlacedMark | null)[],
  scale: number,
): StackedPair | null {
  const shadda = marks.find((mark) => mark?.code === SHADDA);
  const partner = shadda && ordered[ordered.indexOf(shadda) + 1];
  const kind = partner && PARTNERS.get(partner.code);
  if (!kind) return null;

  const { dx, rise } = shadda;
  const [, shaddaX, shaddaY] = MARK_ANCHORS[SHADDA] ?? [0, 0, 0];
  const [unitX, unitY] = STACKED_MARK_ANCHORS[kind].anchor;
  const unit = {
    code: STACKED_UNIT_CODES[kind],
    dx: dx + (shaddaX - unitX) * scale,
    rise: rise + (shaddaY - unitY) * scale,
    byMark: false,
  };
  shadda.rise = rise + STACKED_RISES[kind].shadda * scale;
  partner.dx = dx + (face.inkMiddle(shadda.text) ?? 0) - (face.inkMiddle(partner.text) ?? 0);
  partner.rise = rise + STACKED_RISES[kind].partner * scale;
  return { shadda, partner, kind, unit };
}

/** Moves the marks that attach to other marks, in the order in which the shaper draws them. */
function attachMarks(ordered: readonly (PlacedMark | null)[], pair: StackedPair | null, scale: number): void {
  const units = ordered.flatMap((mark): Placed[] => {
    if (!mark || mark === pair?.partner) return [];
    return [mark === pair?.shadda ? pair.unit : mark];
  });
  const firstRises = units.map(({ rise }) => rise);
  markToMarkMoves(units.map(({ code }) => code)).forEach((move, i) => {
    if (!move) return;
    const from = units[move.from]!;
    let riseBefore = from.rise;
    if (move.was === null) riseBefore = firstRises[move.from]!;
    else if (move.was) riseBefore = units[move.was.from]!.rise + move.was.dy * scale;
    moveTo(units[i]!, from.dx + move.dx * scale, riseBefore + move.dy * scale, pair);
  });
}

function moveTo(unit: Placed, dx: number, rise: number, pair: StackedPair | null): void {
  if (unit === pair?.unit) {
    for (const member of [pair.shadda, pair.partner]) {
      member.dx += dx - unit.dx;
      member.rise += rise - unit.rise;
    }
  }
  unit.byMark = true;
  unit.dx = dx;
  unit.rise = rise;
}

function drawAsOneGlyph(face: MarkFace, { shadda, partner, kind, unit }: StackedPair): void {
  const code = STACKED_MARK_CODES[kind];
  if (!takeStackedGlyph(face, code, shadda.code, partner.code)) return;
  shadda.dx = unit.dx;
  shadda.rise = unit.rise;
  shadda.text = String.fromCodePoint(code);
  partner.text = "";
}

/** Exchanges the two marks that a face has taken for the glyph that draws both; false when it can't draw that. */
function takeStackedGlyph(face: MarkFace, stacked: number, shadda: number, partner: number): boolean {
  face.release(shadda);
  face.release(partner);
  if (face.take(stacked)) return true;
  face.take(shadda);
  face.take(partner);
  return false;
}

/** Moves centred marks away from the letter until they clear the marks on the same side. */
function stackByInk(face: MarkFace, marks: readonly PlacedMark[], pair: StackedPair | null): void {
  let top = Number.NEGATIVE_INFINITY;
  let bottom = Number.POSITIVE_INFINITY;
  const isStacked = (mark: PlacedMark) => mark === pair?.shadda || mark === pair?.partner;
  const rank = (mark: PlacedMark) => {
    if (isStacked(mark)) return 0;
    return (mark.byMark ? 3 : 1) + (mark.code === SHADDA ? 0 : 1);
  };

  for (const mark of [...marks].sort((a, b) => rank(a) - rank(b))) {
    const box = face.inkBox(mark.text);
    if (!box) continue;
    const [, inkBottom, , inkTop] = box;
    const isAbove = isStacked(mark) || inkBottom + inkTop > 0;
    if (!mark.byAnchor && !mark.byMark) {
      if (isAbove) mark.rise = Math.max(mark.rise, top + MARK_STACK_GAP - inkBottom);
      else mark.rise = Math.min(mark.rise, bottom - MARK_STACK_GAP - inkTop);
    }
    if (isAbove) top = Math.max(top, inkTop + mark.rise);
    else bottom = Math.min(bottom, inkBottom + mark.rise);
  }
}
