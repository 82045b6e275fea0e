import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TitleIndex } from "./detailTitles";
import { normaliseSheetNumber, type SheetIndex, splitSheetReference } from "./title-blocks/sheetReferences";
import { titleTokens } from "./titleWords";

/**
 * Links that were made from the texts of the sheets carry a mark that tells the text. With it a later run finds them again
 * and sees whether they still lead where the text says.
 */
export interface BatchMark {
  /** What the text names its sheet by. */
  readonly via: "number" | "title";
  readonly text: string;
}

/** Where the mark of a link stands. Stored in files: never renamed. */
export const BATCH_ATTRIBUTE = "quorvel-batch";

const MAX_TEXT = 80;
const MAX_MARK = 88;
const MARK = /^(number|title)\|(.+)$/s;

export function batchMarkText({ via, text }: BatchMark): string {
  return `${via}|${text.slice(0, MAX_TEXT)}`;
}

/** Null for anything else than a mark: its link is the person's own. */
export function readBatchMark(value: string | null): BatchMark | null {
  const [, via, text] = (value !== null && value.length <= MAX_MARK && MARK.exec(value)) || [];
  return via && text ? { via: via as BatchMark["via"], text } : null;
}

/** The pages that the text names now. */
function batchMarkTargets(
  { via, text }: BatchMark,
  { byNumber }: SheetIndex,
  pagesByTitle: ReadonlyMap<string, readonly PageIndex[]>,
): readonly PageIndex[] {
  if (via === "number") {
    const [word = ""] = text.trim().split(/\s/, 1);
    const sheet = byNumber.get(normaliseSheetNumber(splitSheetReference(word).num) ?? "");
    return sheet ? [sheet.page] : [];
  }
  const title = titleTokens(text).join(" ");
  const pages = pagesByTitle.get(title);
  if (pages || !title || text.length < MAX_TEXT) return pages ?? [];
  // A mark has no more than the beginning of a long title.
  return [...new Set([...pagesByTitle].flatMap(([whole, titled]) => (whole.startsWith(title) ? titled : [])))];
}

/** A link of an earlier run. */
export interface BatchLink {
  readonly id: string;
  readonly page: PageIndex;
  readonly mark: BatchMark;
  /** Null when it leads nowhere that the run knows. */
  readonly target: PageIndex | null;
}

/** What has to happen to a link that no longer leads where its text says. */
export interface BatchLinkChange {
  readonly link: BatchLink;
  /** Null for a link whose text names no sheet any more, or several. */
  readonly target: PageIndex | null;
  /** No link can lead to the target from the file that has this one, which goes. */
  readonly isOutOfReach?: boolean;
}

export function reviewBatchLinks(
  links: readonly BatchLink[],
  index: SheetIndex,
  titles: TitleIndex | null,
): BatchLinkChange[] {
  const pagesByTitle = new Map(titles?.groups.map(({ tokens, pages }) => [tokens.join(" "), pages]));
  return links.flatMap((link) => {
    const pages = batchMarkTargets(link.mark, index, pagesByTitle);
    const isRight = link.target !== null && pages.includes(link.target);
    if (isRight && (pages.length === 1 || link.mark.via === "title")) return [];
    return [{ link, target: pages.length === 1 ? pages[0]! : null }];
  });
}
