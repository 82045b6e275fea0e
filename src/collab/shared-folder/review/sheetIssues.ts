import type { SheetWays } from "@app/drawings/drafts/pageWays";
import type { SheetWay } from "@app/model/sheets/sheetWays";
import type { Drawing } from "@app/state/drawing/drawing";
import { composeMatrices, IDENTITY_MATRIX, isMatrix, matrixScale } from "@quorvel/core/geometry/matrix";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { isPageName } from "./commonPages";
import { issueNames } from "./sheetNames";

/** Where the places of a folder's sheets are on later issues of them, by the names of these (`issueNames`). */
export type IssueWays = ReadonlyMap<string, SheetWay>;

type PagesOfFile = Pick<Drawing, "bytes" | "file" | "pageIds">;

interface ReplacedSheet {
  /** The page's own id, which stays. */
  readonly id: string;
  /** From the folder's sheet to the former one, and from there to the new one. */
  readonly before: SheetWay;
  readonly sheet: SheetWay;
}

const SAME_SHEET: SheetWay = { way: IDENTITY_MATRIX, print: 1 };
const MOST_ISSUES = 5000;
/** No print is so many times as large, or as small. */
const MOST_PRINT = 100;
/** Behind the numbers of a way that nobody can be sure of. */
const GUESSED = 1;

/**
 * What people learn when they replace sheets of the drawing: the texts tell whether a new one is a print of another size, and
 * how far the plan has moved on it. Who only has the new sheet can't find that out.
 */
export class SheetIssues {
  readonly #ways = new Map<string, SheetWay>();
  #replaced: { readonly from: PagesOfFile; readonly to: PagesOfFile; readonly sheets: readonly ReplacedSheet[] }[] = [];

  get told(): IssueWays {
    return this.#ways;
  }

  /** The sheets have just been replaced. `toFormer` leads from the folder's to a page as it was. */
  note(from: PagesOfFile, to: PagesOfFile, ways: SheetWays, toFormer: (id: string) => SheetWay | undefined): void {
    const sheets = [...ways].map(([page, sheet]: [PageIndex, SheetWay]): ReplacedSheet => {
      const id = from.pageIds[page]!;
      return { id, before: toFormer(id) ?? SAME_SHEET, sheet };
    });
    this.#replaced.push({ from, to, sheets });
  }

  /** Finds the names of the sheets that were replaced since the last look. Gives those that the pages had after that, by id. */
  async look(): Promise<ReadonlyMap<string, string>> {
    let latest: ReadonlyMap<string, string> = new Map();
    for (const { from, to, sheets } of this.#replaced.splice(0)) {
      const [former, present] = [await namesById(from), await namesById(to)];
      latest = present;
      for (const { id, before, sheet } of sheets) {
        const [formerName, name] = [former.get(id), present.get(id)];
        if (formerName === undefined || name === undefined || formerName === name) continue;
        const start = this.#ways.get(formerName) ?? before;
        this.#ways.set(formerName, start); // undo brings it back
        this.#ways.set(name, {
          way: composeMatrices(start.way, sheet.way),
          print: start.print * sheet.print,
          isGuess: start.isGuess || sheet.isGuess,
        });
      }
    }
    return latest;
  }

  /** From people's files. What the person has found counts more. */
  learn(told: IssueWays): void {
    for (const [name, sheet] of told) if (!this.#ways.has(name)) this.#ways.set(name, sheet);
  }

  /** Changing what a sheet shows gives it another name. */
  renamed(former: string, name: string): void {
    const sheet = this.#ways.get(former);
    if (sheet && !this.#ways.has(name)) this.#ways.set(name, sheet);
  }
}

async function namesById({ bytes, file, pageIds }: PagesOfFile): Promise<ReadonlyMap<string, string>> {
  const content = bytes ?? file;
  const names = content && (await issueNames(content).catch(() => null));
  return new Map(names?.length === pageIds.length ? names.map((name, page) => [pageIds[page]!, name]) : []);
}

export function savedIssues(issues: IssueWays): string {
  const entries = [...issues]
    .slice(0, MOST_ISSUES)
    .map(([name, { way, print, isGuess }]) => [name, [...way, print, ...(isGuess ? [GUESSED] : [])]]);
  return JSON.stringify(Object.fromEntries(entries));
}

export function readIssues(told: unknown): IssueWays {
  if (!isPlainObject(told)) return new Map();
  const issues = Object.entries(told).slice(0, MOST_ISSUES);
  return new Map(
    issues.flatMap(([name, numbers]): [string, SheetWay][] => {
      const [way, print] = Array.isArray(numbers) ? [numbers.slice(0, 6), Number(numbers[6])] : [];
      const isSize = (factor: number) => factor >= 1 / MOST_PRINT && factor <= MOST_PRINT;
      return isPageName(name) && isMatrix(way) && isSize(matrixScale(way)) && isSize(print!)
        ? [[name, { way, print: print!, isGuess: (numbers as unknown[])[7] === GUESSED }]]
        : [];
    }),
  );
}
