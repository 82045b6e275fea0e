import { rangedPageCopy, type UpdatedFile } from "@app/commands/pages/ranged/checkCopy";
import { rectFromArray, rectsOverlap } from "@quorvel/core/geometry/rect";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { formatPageRange } from "@quorvel/editing/pages/sequence/pageRanges";
import { countingSource, readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { fontsOf } from "@quorvel/viewer/document/drawnGlyphs";
import { openPlainDocument } from "@quorvel/viewer/document/opening/plainDocument";
import type { AnnotationData, RendererDocument } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { TextBesideStamps } from "@quorvel/viewer/document/text-runs/stampText";
import { glyphsOf, lettersInside, NARROW_WORD_GAP, textOfGlyphs } from "./checkedGlyphs";
import { findRedactionLeftovers } from "./leftovers";
import { checkPage, drawingListOf, type PageTexts } from "./pageCheck";
import {
  CHECK_LIMITS,
  type CheckArea,
  CheckNotes,
  type RedactedTexts,
  type RedactionCheckResult,
} from "./redactionFindings";
import { LONGER_WORD, occurs, quotedNames, quotedTerms, type SearchTerms, searchTermsOf, termsIn } from "./searchTerms";

/** What the check leaves out where it looks through a copy of some of a file's parts. */
export const BIG_DRAWING_NOTE =
  "this drawing is big, so the check read the redacted pages, everything the document itself holds (information, bookmarks, forms, attachments, scripts, metadata) and the other pages' words; it did not search the other pages' own hidden content, the tag tree, or objects nothing in the file points to";

/** What stands under the areas, as a drawing shows it before it is redacted. */
async function textUnderAreas(file: Uint8Array | BlobLike, areas: readonly CheckArea[]): Promise<RedactedTexts> {
  const { document, close } = await openPlainDocument(file);
  try {
    const texts: string[] = [];
    const filledIn = new Set<string>();
    for (const index of pagesOf(areas).slice(0, CHECK_LIMITS.pages)) {
      const page = await document.getPage(index + 1);
      const list = await drawingListOf(page);
      const { glyphs } = glyphsOf(list, await fontsOf(page, list));
      const onPage = areas.filter((area) => area.page === index);
      for (const area of onPage) {
        const inside = lettersInside(glyphs, area);
        // A markup says something of its own, whatever the page says below it.
        for (const isOfMarkup of [false, true]) {
          const letters = inside.filter(({ annotation }) => (annotation !== null) === isOfMarkup);
          // Nobody knows how wide a font's blanks are: a word that is taken for a part of another would never be found.
          const readings = new Set([textOfGlyphs(letters), textOfGlyphs(letters, NARROW_WORD_GAP)]);
          for (const text of readings) if (text) texts.push(text.slice(0, CHECK_LIMITS.areaText));
        }
      }
      for (const value of valuesUnder(await page.getAnnotations({ intent: "any" }), onPage)) filledIn.add(value);
    }
    return { areaTexts: texts, filledIn: [...filledIn] };
  } finally {
    await close();
  }
}

const TYPED_FIELDS: readonly unknown[] = ["Tx", "Ch"];

/** What was filled into the fields that go with the areas: a field holds more than it shows. */
function valuesUnder(annotations: readonly AnnotationData[], areas: readonly CheckArea[]): string[] {
  return annotations.flatMap(({ fieldType, fieldValue, options, rect }) => {
    if (!TYPED_FIELDS.includes(fieldType)) return [];
    const box = rectFromArray(rect);
    if (!areas.some((area) => rectsOverlap(box, area))) return [];
    const values = [fieldValue].flat();
    // What people choose in a list can be called otherwise than what is stored for it.
    const chosen = (options ?? []).filter(({ exportValue }) => values.includes(exportValue));
    const texts = [...values, ...chosen.map(({ displayValue }) => displayValue)];
    return texts.filter((value) => typeof value === "string" && value.trim() !== "") as string[];
  });
}

/** Without what can't be read: the check then tells that it had no words to look for. */
export async function readTextBeforeApply(
  file: Uint8Array | BlobLike | null,
  areas: readonly CheckArea[],
): Promise<RedactedTexts> {
  const unread: RedactedTexts = { areaTexts: null, filledIn: [] };
  return file ? textUnderAreas(file, areas).catch(() => unread) : unread;
}

function pagesOf(areas: readonly CheckArea[]): PageIndex[] {
  return [...new Set(areas.map(({ page }) => page))];
}

/** Looks for what is left of redacted content in a file, with another reader than the one that took it out. Never fails. */
export async function checkRedaction(
  file: Uint8Array | UpdatedFile,
  areas: readonly CheckArea[],
  areaTexts: readonly string[] | null,
  filledIn: readonly string[] = [],
): Promise<RedactionCheckResult> {
  const notes = new CheckNotes();
  const search = searchTermsOf(areaTexts, filledIn);
  const { terms } = search;
  notes.limit(search.note);
  const check = new FileCheck(file, areas, search, notes);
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
  /** What the other pages show. */
  readonly #shown = new Map<PageNumber, string>();
  /** Pages on which no word can be found, though a scan there may show it. */
  readonly #wordless: PageNumber[] = [];

  constructor(
    private readonly file: Uint8Array | UpdatedFile,
    private readonly areas: readonly CheckArea[],
    private readonly search: SearchTerms,
    private readonly notes: CheckNotes,
  ) {}

  async run(): Promise<void> {
    const counting = this.file instanceof Uint8Array ? null : countingSource(this.file);
    const { document, close } = await openPlainDocument(counting?.src ?? this.file);
    try {
      await this.#checkPages(document);
      if (this.search.terms.length > 0) {
        await this.#readOtherPages(document, () => counting?.read ?? 0);
        this.#tellOfWordless();
      }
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
      const { terms } = this.search;
      this.#texts.set(number, await checkPage(page, number, { areas, terms }, this.notes));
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
      const { items } = await page.getTextContent({ includeMarkedContent: true });
      this.#shown.set(number, items.map((item) => ("str" in item ? item.str : "")).join(" "));
      const isWordless = new TextBesideStamps().of(items).every(({ str }) => str.trim() === "");
      if (isWordless) this.#wordless.push(number);
      page.cleanup();
    }
  }

  #tellOfWordless(): void {
    const pages = formatPageRange(this.#wordless.map((number) => number - 1));
    const [first, ...more] = this.#wordless;
    if (first === undefined) return;
    const subject = more.length > 0 ? `pages ${pages} have` : `page ${pages} has`;
    this.notSearched.push(`${subject} no text, so look there yourself for the redacted words`);
  }

  /** What people can see is theirs to judge. The file holds it anyway, so that is all that is said. */
  #tellOfShown(shown: string): void {
    const { terms, filledIn } = this.search;
    const isTold = (term: string) => [...filledIn].some((value) => occurs(value, term));
    const found = terms.filter((term) => LONGER_WORD.test(term) && !isTold(term) && occurs(shown, term));
    if (found.length > 0)
      this.notSearched.push(
        `the pages still show ${quotedTerms(found)} elsewhere, so the rest of the file was not searched for that`,
      );
  }

  async #findLeftovers(): Promise<void> {
    for (const [page, texts] of this.#texts) this.#shown.set(page, texts.shown);
    const shown = [...this.#shown.values()].join("\n").toLowerCase();
    const { filledIn } = this.search;
    const terms = this.search.terms.filter((term) => filledIn.has(term) || !occurs(shown, term));
    this.#tellOfShown(shown);
    const known = new Map<PageNumber, Set<string>>();
    for (const [page, text] of this.#shown) {
      const found = termsIn(text, [...filledIn]);
      if (found.length === 0) continue;
      known.set(page, new Set(found));
      const names = quotedNames(text, found);
      const say = `Page ${page} still shows ${names}, which was filled into a redacted field`;
      // What people can see is theirs to judge.
      this.notes.add({ kind: "form value", page, detail: `${names} is still shown`, say, fix: null });
    }
    for (const [page, { hidden, num }] of this.#texts) {
      const found = termsIn(hidden, terms);
      if (found.length === 0) continue;
      known.set(page, new Set([...(known.get(page) ?? []), ...found]));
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
