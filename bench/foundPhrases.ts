/** Looks for phrases of a drawing in each place of the application that finds text. */
import { findText } from "@app/commands/document-tools/steps/textReplacement";
import { findPatterns } from "@app/widgets/view-aids/findPatterns";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { PageSearch } from "@quorvel/text/search/text-search/pageSearch";
import { openPdfWithRenderer } from "@quorvel/viewer/document/opening/openPdfWithRenderer";
import { unlocked } from "./unlocked";

const MOST_PAGES = 10;
const PHRASES = 4;

export interface FoundPhrase {
  readonly phrase: string;
  readonly search: number;
  readonly redaction: number;
  readonly change: number;
  /** Why some of them couldn't be changed. */
  readonly reasons: readonly string[];
}

/** Null for a long document, and for one without running text. */
export async function foundPhrases(address: string): Promise<FoundPhrase[] | null> {
  const bytes = unlocked(new Uint8Array(await (await fetch(address)).arrayBuffer()));
  const document = await openPdfWithRenderer(bytes);
  try {
    if (document.pageCount > MOST_PAGES) return null;
    const texts = new PageTextCache(document);
    const pages = await Promise.all(Array.from({ length: document.pageCount }, (_, page) => texts.get(page)));
    const phrases = phrasesOf(pages.map(({ text }) => text).join("\n\n"));
    if (phrases.length === 0) return null;
    const found: FoundPhrase[] = [];
    for (const phrase of phrases) {
      const { hits } = await new PageSearch(texts, document.pageCount).start(phrase, {}, () => {}).done;
      const rows = await findText(bytes, { find: phrase, caseSensitive: false });
      const redaction = pages.reduce((sum, { text }) => sum + findPatterns(text, { terms: [phrase] }).length, 0);
      const reasons = rows.flatMap(
        ({ context }) => /\(([^()]* cannot [^()]*|[^()]*letters can't[^()]*)\)$/.exec(context)?.[1] ?? [],
      );
      found.push({ phrase, search: hits, redaction, change: rows.reduce((sum, { count }) => sum + count, 0), reasons });
    }
    return found;
  } finally {
    await document.destroy();
  }
}

/** Pairs of words, spread over the text. Some go from one line to the next. */
function phrasesOf(text: string): string[] {
  const pairs = text.match(/\p{L}{3,} \p{L}{3,}|\p{L}{3,}\n\p{L}{3,}/gu) ?? [];
  const step = Math.max(1, Math.floor(pairs.length / PHRASES));
  return pairs
    .filter((_, index) => index % step === 0)
    .slice(0, PHRASES)
    .map((pair) => pair.replace("\n", " "));
}
