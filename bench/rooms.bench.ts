import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type Filling, type FillSearch, findFilling } from "@app/adapter/measuring/dynamic-fill/filling";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { groupBy } from "@quorvel/core/groupBy";
import { type OpenSheet, openSheet } from "./openSheet";
import { medianOf, type Result } from "./timing";

/** As in the application, on sheets so busy. */
const BUDGET = { room: 5000, outline: 1000 };
const GAP = 2;
const NO_MARKUP = { ok: false, problem: "none" } as const;
const SQUARE_METRES = { m2: 1, "sq ft": 0.3048 ** 2 } as const;
/** What differs by no more than this part, or by the last digit of the written area, is right. */
const TOLERANCE = 0.05;

const POINTS_PER_METRE = 72 / 0.0254;
const SCALE = /\b1 ?: ?([1-9]\d{1,3})\b/;
const SAME_SCALE = 0.01;

interface Room {
  readonly name: string;
  readonly x: number;
  readonly y: number;
  /** Square metres, and how far rounding may have changed them. */
  readonly area: number;
  readonly rounded: number;
}

const VERDICTS = ["right", "right, but warned", "wrong, but said so", "wrong without a word"] as const;
type Verdict = (typeof VERDICTS)[number];

/**
 * Fills the rooms of real plans and compares their areas with what is known. The folder holds them with a `truth.tsv`, whose
 * rows name a file, a page, a kind ("room"), a name, a place in parts of the sheet as one sees it, an area and its unit. A
 * second word tells every room of the files whose names hold it.
 */
export async function run(argument = ""): Promise<Result[]> {
  const [folder, wanted = ""] = argument.split(" ");
  if (!folder || !readdirSync(folder).includes("truth.tsv")) {
    console.error("Left out: it takes a folder of plans with their truth.tsv.");
    return [];
  }
  const all: Verdict[] = [];
  for (const { file, page, rooms } of sheetsOf(readFileSync(join(folder, "truth.tsv"), "utf8"))) {
    if (!file.includes(wanted)) continue;
    const sheet = await openSheet(new Uint8Array(readFileSync(join(folder, file))), page);
    const metre = scaleOf(sheet, rooms);
    const verdicts = rooms.map((room) => {
      const started = performance.now();
      const found = fill(sheet, room, metre);
      const time = (performance.now() - started).toFixed(0);
      const verdict = verdictOf(found, room, metre);
      const area = found.ok ? (areaOf(found) / metre ** 2).toFixed(2) : found.problem;
      const told = `${area} of ${room.area.toFixed(2)} m², ${verdict}, ${time} ms`;
      if (wanted) console.error(`  ${room.name} ${room.x} ${room.y}: ${told}`);
      return verdict;
    });
    const figures = VERDICTS.map((verdict) => `${countOf(verdict, verdicts)} ${verdict}`).join("; ");
    console.error(`${file}, page ${page}, ${metre.toFixed(2)} points a metre: ${figures}`);
    all.push(...verdicts);
  }
  return VERDICTS.map((verdict) => ({
    name: `Rooms ${verdict}`,
    ours: countOf(verdict, all),
    reference: all.length,
    unit: "rooms",
  }));
}

const countOf = (verdict: Verdict, verdicts: readonly Verdict[]) => verdicts.filter((one) => one === verdict).length;

interface KnownSheet {
  readonly file: string;
  readonly page: number;
  readonly rooms: readonly Room[];
}

function sheetsOf(truth: string): KnownSheet[] {
  const rows = truth.split(/\r?\n/).map((row) => row.split("\t"));
  const ofRooms = rows.filter(([, , kind]) => kind === "room");
  return [...groupBy(ofRooms, ([file, page]) => `${file}\t${page}`).values()].map((sheet) => {
    const [[file = "", page]] = sheet as [string[]];
    return { file, page: Number(page), rooms: sheet.map(roomOf) };
  });
}

function roomOf([, , , name = "", x, y, area = "", unit]: readonly string[]): Room {
  const factor = SQUARE_METRES[unit as keyof typeof SQUARE_METRES];
  const decimals = area.split(".")[1]?.length ?? 0;
  return { name, x: Number(x), y: Number(y), area: Number(area) * factor, rounded: (factor * 10 ** -decimals) / 2 };
}

function fill({ geometry, lines, texts }: OpenSheet, { x, y }: Room, metre: number): Filling {
  const { width, height, toPage } = readerSpace(geometry);
  const point = transformPoint(toPage, { x: x * width, y: (1 - y) * height });
  const search: FillSearch = { point, lines, texts, rings: [], shape: NO_MARKUP, gap: GAP, unitsPerMetre: metre };
  return findFilling(search, BUDGET);
}

function areaOf(found: Extract<Filling, { ok: true }>): number {
  return (found.islands ?? []).reduce((area, island) => area - polygonArea(island), polygonArea(found.ring));
}

function verdictOf(found: Filling, { area, rounded }: Room, metre: number): Verdict {
  if (!found.ok) return "wrong, but said so";
  const isRight = Math.abs(areaOf(found) / metre ** 2 - area) <= Math.max(TOLERANCE * area, rounded);
  if (found.isDoubtful) return isRight ? "right, but warned" : "wrong, but said so";
  return isRight ? "right" : "wrong without a word";
}

/** The points of a metre: by the scale that is written on the sheet, or else as the known areas tell. */
function scaleOf(sheet: OpenSheet, rooms: readonly Room[]): number {
  const written = sheet.texts.flatMap(({ text }) => SCALE.exec(text)?.[1] ?? []);
  const [often] = [...groupBy(written, (ratio) => ratio)].sort(([, one], [, other]) => other.length - one.length);
  if (often) return POINTS_PER_METRE / Number(often[0]);
  let metre = POINTS_PER_METRE / 50;
  // Some outlines depend on the scale, so it is looked at twice.
  for (let look = 0; look < 2; look++) {
    const scales = rooms.flatMap((room) => {
      const found = fill(sheet, room, metre);
      return found.ok ? [Math.sqrt(areaOf(found) / room.area)] : [];
    });
    const alike = scales.map((scale) => scales.filter((other) => Math.abs(other / scale - 1) < SAME_SCALE));
    if (alike.length > 0) metre = medianOf(alike.reduce((most, some) => (some.length > most.length ? some : most)));
  }
  return metre;
}
