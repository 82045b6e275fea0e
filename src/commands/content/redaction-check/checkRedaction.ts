import { rangedPageCopy, type UpdatedFile } from "@app/commands/pages/ranged/checkCopy";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { countingSource, readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { openPlainDocument } from "@quorvel/viewer/document/opening/plainDocument";
import type { RendererDocument } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { glyphsOf, isGlyphInside, textOfGlyphs } from "./checkedGlyphs";
import { findRedactionLeftovers } from "./leftovers";
import { checkPage, drawingListOf, type PageTexts } from "./pageCheck";
import { CHECK_LIMITS, type CheckArea, CheckNotes, type RedactionCheckResult } from "./redactionFindings";
import { occurs, quotedTerms, searchTermsOf, termsIn } from "./searchTerms";

/** What the check leaves out where it looks through a copy of some of a file's parts. */
export const BIG_DRAWING_NOTE =
  "this drawing is big, so the check read the redacted pages, everything the document itself holds (information, bookmarks, forms, attachments, scripts, metadata) and the other pages' words; it did not search the other pages' own hidden content, the tag tree, or objects nothing in the file points to";

/** The text under each area, as a drawing shows it before it is redacted. */
async function textUnderAreas(file: Uint8Array | BlobLike, areas: readonly CheckArea[]): Promise<readonly string[]> {
  const { document, close } = await openPlainDocument(file);
  try {
    const texts = areas.map(() => "");
    for (const page of pagesOf(areas).slice(0, CHECK_LIMITS.pages)) {
      const { glyphs } = glyphsOf(await drawingListOf(await document.getPage(page + 1)));
      for (const [index, area] of areas.entries()) {
        if (area.page !== page) continue;
        const inside = glyphs.filter((glyph) => isGlyphInside(glyph, area));
        texts[index] = textOfGlyphs(inside).slice(0, CHECK_LIMITS.areaText);
      }
    }
    return texts;
  } finally {
    await close();
  }
}

/** Null when it can't be read: the check then tells that it had no words to look for. */
export async function readTextBeforeApply(
  file: Uint8Array | BlobLike | null,
  areas: readonly CheckArea[],
): Promise<readonly string[] | null> {
  return file && textUnderAreas(file, areas).catch(() => null);
}

function pagesOf(areas: readonly CheckArea[]): PageIndex[] {
  return [...new Set(areas.map(({ page }) => page))];
}

/** Looks for what is left of redacted content in a file, with another reader than the one that took it out. Never fails. */
export async function checkRedaction(
  file: Uint8Array | UpdatedFile,
  areas: readonly CheckArea[],
  areaTexts: readonly string[] | null,
): Promise<RedactionCheckResult> {
  const notes = new CheckNotes();
  const { terms, note } = searchTermsOf(areaTexts);
  notes.limit(note);
  const check = new FileCheck(file, areas, terms, notes);
  let { limited } = notes;
  try {
    await check.run();
    limited = notes.limited;
  } catch (error) {
    limited = `the check could not finish: ${messageOf(error)}`;
  }
  const { findings } = notes;
  const { pagesChecked } = check;
  const notSearched = check.notSearched.length > 0 ? check.notSearched.join("; ") : null;
  const passed = findings.length === 0 && limited === null;
  return { passed, findings, limited, notSearched, pagesChecked, terms: terms.length };
}

class FileCheck {
  pagesChecked = 0;
  readonly notSearched: string[] = [];
  readonly #deadline = Date.now() + CHECK_LIMITS.ms;
  /** By page number, what is on the redacted pages beside the areas. */
  readonly #texts = new Map<PageNumber, PageTexts>();
  readonly #shown: string[] = [];

  constructor(
    private readonly file: Uint8Array | UpdatedFile,
    private readonly areas: readonly CheckArea[],
    private readonly terms: readonly string[],
    private readonly notes: CheckNotes,
  ) {}

  async run(): Promise<void> {
    const counting = this.file instanceof Uint8Array ? null : countingSource(this.file);
    const { document, close } = await openPlainDocument(counting?.src ?? this.file);
    try {
      await this.#checkPages(document);
      if (this.terms.length > 0) await this.#readOtherPages(document, () => counting?.read ?? 0);
    } finally {
      await close();
    }
    await this.#findLeftovers();
  }

  async #checkPages(document: RendererDocument): Promise<void> {
    const pages = pagesOf(this.areas).sort((a, b) => a - b);
    if (pages.length > CHECK_LIMITS.pages) {
      this.notes.limit(`only the first ${CHECK_LIMITS.pages} redacted pages were checked`);
    }
    for (const index of pages.slice(0, CHECK_LIMITS.pages)) {
      if (this.#isLate()) return;
      const number = index + 1;
      if (number > document.numPages) {
        this.notes.limit(`page ${number} is not in the saved file, so it was not checked`);
        continue;
      }
      const areas = this.areas.filter(({ page }) => page === index);
      const page = await document.getPage(number);
      this.#texts.set(number, await checkPage(page, number, areas, this.notes));
      page.cleanup();
      this.pagesChecked++;
    }
  }

  #isLate(): boolean {
    if (Date.now() <= this.#deadline) return false;
    this.notes.limit("stopped: time limit");
    return true;
  }

  /** A word that is still shown elsewhere is no leftover. */
  async #readOtherPages(document: RendererDocument, bytesRead: () => number): Promise<void> {
    const size = this.file instanceof Uint8Array ? Number.POSITIVE_INFINITY : this.file.size;
    const budget = Math.min(CHECK_LIMITS.vocabBytes, Math.floor(size * CHECK_LIMITS.vocabShare));
    const before = bytesRead();
    for (let number = 1; number <= Math.min(document.numPages, CHECK_LIMITS.vocabPages); number++) {
      if (this.#texts.has(number)) continue;
      if (Date.now() > this.#deadline) return;
      if (bytesRead() - before > budget) {
        this.notSearched.push(
          "the words shown on the pages after the first part of a big drawing were not read, so a redacted word shown only there can be named as left",
        );
        return;
      }
      const page = await document.getPage(number);
      const { items } = await page.getTextContent();
      this.#shown.push(items.map((item) => ("str" in item ? item.str : "")).join(" "));
      page.cleanup();
    }
  }

  async #findLeftovers(): Promise<void> {
    const shown = [...this.#shown, ...Array.from(this.#texts.values(), (texts) => texts.shown)]
      .join("\n")
      .toLowerCase();
    const terms = this.terms.filter((term) => !occurs(shown, term));
    const known = new Map<PageNumber, ReadonlySet<string>>();
    for (const [page, { hidden, num }] of this.#texts) {
      const found = termsIn(hidden, terms);
      if (found.length === 0) continue;
      known.set(page, new Set(found));
      const names = quotedTerms(found);
      this.notes.add({
        ...{ kind: "content", page, detail: `hidden text still holds ${names}` },
        say: `Page ${page} still has hidden text containing ${names}`,
        // Only the words go: the hidden text of a scan is what makes it searchable.
        fix: num === null ? null : { kind: "scrub", obj: String(num), terms: found },
      });
    }
    if (terms.length === 0) return;
    const { file } = this;
    const search = { terms, deadline: this.#deadline, known };
    if (file instanceof Uint8Array) {
      await findRedactionLeftovers(file, search, this.notes);
      return;
    }
    const copy = await rangedPageCopy(file, pagesOf(this.areas));
    if (copy) {
      this.notSearched.unshift(BIG_DRAWING_NOTE);
      await findRedactionLeftovers(copy.bytes, { ...search, realNumber: copy.realNumber }, this.notes);
    } else await findRedactionLeftovers(await readByteRange(file, 0, file.size), search, this.notes);
  }
}
