import type { Matrix, PageGeometry, PageRotation, Size } from "@quorvel/core/geometry/geometry";
import { composeMatrices, IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";

/** What decides where the places of a page are on the sheet that people see. */
export type SheetPlace = Pick<PageGeometry, "mediaBox" | "rotation" | "userUnit">;

export interface SheetWay {
  /** From a place on a sheet to the same place on the one that has replaced it. */
  readonly way: Matrix;
  /** How many times as large the new sheet shows the same. */
  readonly print: number;
  /** The plan lies elsewhere on the new sheet, and what was put on it goes along. */
  readonly isMoved?: boolean;
  /** Nothing tells where the plan lies on the new sheet. */
  readonly isGuess?: boolean;
}

const ROTATIONS: readonly PageRotation[] = [0, 90, 180, 270];
const SAME_PLACE = 0.01;
/** By which a page that somebody's file tells of can reach out. */
const MOST_UNITS = 1e6;
/** In points: programs round the sizes of sheets differently. */
const SAME_SIZE = 3;
/** By which the proportions of two sheets may differ: those of the paper sizes are rounded to whole millimetres. */
const SAME_SHAPE = 0.005;

export function isSameSheetSize(a: Size, b: Size): boolean {
  return Math.abs(a.width - b.width) <= SAME_SIZE && Math.abs(a.height - b.height) <= SAME_SIZE;
}

/** As files hold it: the media box, the turn and the unit of the page. */
export type SavedPlace = readonly number[];

export function savedPlace({ mediaBox, rotation, userUnit }: SheetPlace): SavedPlace {
  return [mediaBox.x1, mediaBox.y1, mediaBox.x2, mediaBox.y2, rotation, userUnit];
}

/** Undefined for what no sheet can be. */
export function readSheetPlace(saved: unknown): SheetPlace | undefined {
  const isSound = Array.isArray(saved) && saved.length === 6 && saved.every((value) => Math.abs(value) <= MOST_UNITS);
  if (!isSound) return undefined;
  const [x1, y1, x2, y2, turn, userUnit] = saved.map(Number);
  const rotation = ROTATIONS.find((known) => known === turn);
  const isPage = x2! - x1! >= 1 && y2! - y1! >= 1 && userUnit! > 0;
  return isPage && rotation !== undefined
    ? { mediaBox: { x1: x1!, y1: y1!, x2: x2!, y2: y2! }, rotation, userUnit: userUnit! }
    : undefined;
}

/** Where the places of a sheet are on another issue of it, as far as their pages alone tell. */
export function likelyWay(before: SheetPlace, after: SheetPlace): SheetWay {
  const asShown = wayBetween(before, after);
  return before.rotation === after.rotation && asShown?.print === 1 ? asShown : possibleWays(before, after).likely;
}

export interface PossibleWays {
  readonly all: readonly SheetWay[];
  /** For sheets whose texts don't tell. */
  readonly likely: SheetWay;
}

export function possibleWays(before: SheetPlace, after: SheetPlace): PossibleWays {
  const turned = (rotation: PageRotation) => wayBetween({ ...before, rotation }, after) ?? [];
  const isTurned = after.rotation !== before.rotation;
  // Where both fit, somebody has turned one of the pages by hand: all is in its place on the page.
  const usual = isTurned ? [after.rotation, before.rotation] : [before.rotation];
  const others = ROTATIONS.filter((rotation) => !usual.includes(rotation));
  return {
    all: [...usual, ...others].flatMap(turned),
    likely: (isTurned && usual.flatMap(turned).find(({ print }) => print === 1)) || guessedWay(before, after),
  };
}

/**
 * What lay on the old sheet would else lie beside a new one that is stored in another way, where nobody finds it. A smaller one
 * of the same shape has no room for the plan as it was: all of that was made smaller.
 */
function guessedWay(before: SheetPlace, after: SheetPlace): SheetWay {
  const print = wayBetween(before, after);
  if (print && print.print < 1) return { ...print, isGuess: true };
  return { way: wayAsShown(...wholeSheets(before, after)), print: 1, isGuess: true };
}

/** Null for sheets of different shapes. */
export function wayBetween(before: SheetPlace, after: SheetPlace): SheetWay | null {
  const [from, to] = wholeSheets(before, after);
  return isSameSheetSize(from, to) ? { way: wayAsShown(from, to), print: 1 } : wayToPrint(from, to);
}

function wholeSheets(before: SheetPlace, after: SheetPlace): [ReaderSpace, ReaderSpace] {
  const whole = (page: SheetPlace) => readerSpace({ ...page, cropBox: page.mediaBox });
  return [whole(before), whole(after)];
}

/** As far from the lower left corner as people see it. */
function wayAsShown(from: ReaderSpace, to: ReaderSpace): Matrix {
  const way = composeMatrices(from.fromPage, to.toPage);
  const isSame = way.every((value, place) => Math.abs(value - IDENTITY_MATRIX[place]) <= SAME_PLACE);
  return isSame ? IDENTITY_MATRIX : way;
}

function wayToPrint(from: ReaderSpace, to: ReaderSpace): SheetWay | null {
  const [across, up] = [to.width / from.width, to.height / from.height];
  if (Math.abs(across / up - 1) > SAME_SHAPE) return null;
  const print = printFactor(Math.sqrt(across * up));
  const centred = (size: Size, other: Size): Matrix => {
    const [x, y] = [(other.width - size.width * print) / 2, (other.height - size.height * print) / 2];
    return [print, 0, 0, print, x, y];
  };
  return { way: composeMatrices(from.fromPage, centred(from, to), to.toPage), print };
}

/** From one paper size to the next, prints are a half as large in area, or twice as large. */
function printFactor(measured: number): number {
  const usual = 2 ** (Math.round(Math.log2(measured) * 2) / 2);
  return Math.abs(measured / usual - 1) < SAME_SHAPE ? usual : measured;
}
