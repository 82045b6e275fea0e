import { likelyWay, readSheetPlace, type SheetWay, savedPlace } from "@app/model/sheets/sheetWays";
import type { Drawing } from "@app/state/drawing/drawing";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { draftKey, readDraftKey } from "../drafts/draftKeys";
import type { DraftRecord } from "../drafts/draftRecords";
import type { StoredDrafts } from "../drafts/draftStorage";
import { changeTimes, DraftTexts, readKeptWork } from "../drafts/draftTexts";
import { besideOnNewSheets, markupOnNewSheets, type SheetWays } from "../drafts/pageWays";
import { sheetPlaces } from "../drafts/sheetPlaces";

type Sheets = NonNullable<DraftRecord["sheets"]>;

const known = new WeakMap<Uint8Array, Promise<Sheets | null>>();

/** How the sheets of the file are stored that the drawing's drafts lie over; null where nobody can tell. */
export function sheetsUnderDrafts({ disk, bytes }: Drawing): Promise<Sheets | null> {
  const file = disk?.plain ?? bytes;
  if (!file) return Promise.resolve(null);
  const read = () =>
    sheetPlaces(file).then((places) => places?.map((place) => (place ? savedPlace(place) : null)) ?? null);
  const reading = known.get(file) ?? read().catch(() => null);
  known.set(file, reading);
  return reading;
}

export interface CarriedDrafts {
  readonly stored: StoredDrafts & { readonly draft: DraftRecord };
  /** Pages of the file on which nobody can tell where the markups belong now. */
  readonly unsure: readonly PageIndex[];
}

/**
 * Drafts that were made before another file took the place of the drawing's, as they are on its sheets. What was changed after
 * the number `openedAt` is on them already. Null where nothing has to move.
 */
export async function draftsOnNewSheets(
  { draft, journal }: StoredDrafts,
  drawing: Drawing,
  key: string,
  openedAt: number,
): Promise<CarriedDrafts | null> {
  const { disk, name } = drawing;
  const content = disk && readDraftKey(draftKey(name, [disk.bytes]))?.content;
  const isForThis = !content || readDraftKey(key)?.content === content;
  const sheets = draft?.sheets && !isForThis && (await sheetsUnderDrafts(drawing));
  if (!draft?.sheets || !sheets) return null;
  const ways = waysBetween(draft.sheets, sheets);
  const work = readKeptWork({ draft, journal: journal.filter(({ seq }) => seq < openedAt) });
  if (ways.size === 0 || !work?.whole) return null;
  const markups = [...work.markups.values()].map((markup) => markupOnNewSheets(markup, ways));
  const times = changeTimes(markups);
  const { typed } = draft;
  const way = typed && ways.get(typed.page)?.way;
  return {
    stored: {
      draft: {
        ...draft,
        xfdf: await new DraftTexts().all(markups, besideOnNewSheets(work.whole.beside, ways), samePage, () => {}),
        modified: times ?? {},
        gone: [...work.gone],
        seq: work.lastSeq,
        sheets,
        ...(way && { typed: { ...typed, box: transformRect(way, typed.box) } }),
      },
      journal: journal.filter(({ seq }) => seq >= openedAt),
    },
    unsure: [...ways].flatMap(([page, { isGuess }]) => (isGuess ? [page] : [])),
  };
}

const samePage = (page: number) => page;

function waysBetween(before: Sheets, after: Sheets): SheetWays {
  const ways = new Map<PageIndex, SheetWay>();
  for (const [page, told] of before.entries()) {
    const [from, to] = [told, after[page]].map(readSheetPlace);
    const there = from && to && likelyWay(from, to);
    if (there && (there.way !== IDENTITY_MATRIX || there.isGuess)) ways.set(page, there);
  }
  return ways;
}
