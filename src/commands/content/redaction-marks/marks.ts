/*
 * Turns places on a page into redaction marks, and serves the list of marks that people work
 * through before anything is applied. `newMark` joins a place with the overlay look held in
 * `pageEditStore`, and `addMarks` puts the new marks into the markup store of the drawing in
 * front. What clears, selects or confirms marks works from the copy of the list in
 * `pageEditStore`, so a new mark counts there only once that copy has been synced. Ids, not the
 * marks themselves, are handed from one step to the next.
 */
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine, engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import { applyToolToEngine, goTo } from "@app/state/engine-access/engineCommands";
import { type PageChoice, parsePageChoice } from "@app/widgets/view-aids/pageChoices";
import { quadRects } from "@quorvel/annotations/geometry/bounds/markupBounds";
import { type RedactionKind, redactionStyleOf } from "@quorvel/annotations/model/data-records/redaction";
import { REDACT_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, RedactMarkup } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK, parseHexColour } from "@quorvel/core/geometry/colour";
import type { Quad } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { RedactionArea } from "@quorvel/editing/content/redaction/page-redaction/redactionRecords";
import { defaultDrawStyle, styleOnPage } from "@quorvel/tools/drawing/defaults/drawStyle";
import { type OverlayLook, pageEditStore } from "./pageEditStore";

/** Redaction marks are markups. Nothing is removed before they are applied. */

const MAX_PREVIEW = 200;

export function isRedactionMark(markup: Annotation): markup is RedactMarkup {
  return markup.type === "redact";
}

/** Those of the drawing in front. */
export function redactionMarks(): RedactMarkup[] {
  return storeInFront()?.all().filter(isRedactionMark) ?? [];
}

/**
 * `page` counts from 0, while `readerSpace` takes a page number, hence the added 1. The font size
 * is divided by the page's `userUnit`, so that it comes out in the units of the page: 18 with a
 * unit of 2 is stored as 9.
 */
function newMark(page: PageIndex, quads: readonly Quad[], kind: RedactionKind, preview = ""): RedactMarkup {
  const { text, textColour, fontSize, align, repeat, fill } = pageEditStore.get().overlay;
  const { userUnit = 1 } = engineInFront().readerSpace(page + 1) ?? {};
  const { colour, strokeWidth } = styleOnPage(defaultDrawStyle("redact"), { userUnit, rotation: 0 });
  const data = {
    [REDACT_KEYS.kind]: kind,
    [REDACT_KEYS.textColour]: textColour,
    [REDACT_KEYS.fontSize]: fontSize / userUnit,
    [REDACT_KEYS.align]: align,
    [REDACT_KEYS.repeat]: repeat,
    ...(text !== "" && { [REDACT_KEYS.overlayText]: text }),
    ...(preview !== "" && { [REDACT_KEYS.preview]: preview.slice(0, MAX_PREVIEW) }),
  };
  // A fill that can't be parsed as a colour becomes black. The alpha is set to 1 either way, so a
  // new mark starts out opaque.
  const fillColour = { ...(parseHexColour(fill) ?? BLACK), a: 1 };
  const { author } = appStore.get();
  return createAnnotation("redact", { page, quads, colour, strokeWidth, fillColour, author, data });
}

export interface TextToRedact {
  readonly page: PageIndex;
  readonly quads: readonly Quad[];
  readonly text: string;
}

/** Marks texts, and gives the ids of the marks. Those without a place on their page are left out. */
export function markTexts(texts: readonly TextToRedact[], kind: "text" | "search"): string[] {
  // Fewer ids than texts can come back, so the position of an id doesn't tell which text it
  // belongs to.
  return addMarks(
    texts.filter(({ quads }) => quads.length > 0).map(({ page, quads, text }) => newMark(page, quads, kind, text)),
  );
}

/** Gives the id of the mark; null for a text without a place. */
export function markTextForRedaction(page: PageIndex, quads: readonly Quad[], text: string): string | null {
  return markTexts([{ page, quads, text }], "text")[0] ?? null;
}

/** Marks whole pages as they are seen. */
export function markPagesForRedaction(pages: readonly PageNumber[]): string[] {
  const backend = engineInFront().engineHandles()?.backend;
  if (!backend) throw new Error("no drawing is open");
  // Page numbers start at 1, but the backend and the marks count from 0: page 1 takes the crop box
  // of index 0.
  return addMarks(pages.map((page) => newMark(page - 1, [quadFromRect(backend.geometry(page - 1).cropBox)], "page")));
}

function addMarks(marks: readonly RedactMarkup[]): string[] {
  // An empty list ends here, before a markup engine is required. Otherwise all marks go in with a
  // single `add`.
  if (marks.length === 0) return [];
  engineInFront().requireMarkupEngine().store.add(marks, { source: "create" });
  return marks.map(({ id }) => id);
}

export function pagesToRedact(choice: PageChoice, typed: string): ReturnType<typeof parsePageChoice> {
  const { page, doc } = appStore.get();
  return parsePageChoice(choice, { currentPage: page, pageCount: doc.pages.length, typed });
}

export function markChosenPages(pages: readonly PageNumber[], redactsNow: boolean): void {
  const ids = callEngine("Marking pages", () => markPagesForRedaction(pages));
  // Without ids from `callEngine` the dialog stays open, and neither the question nor the toast
  // appears.
  if (!ids) return;
  pageEditStore.set({ pageDialog: false });
  if (redactsNow) askToRedact(ids);
  else showToast(`${pages.length} ${pages.length === 1 ? "page" : "pages"} marked for redaction.`);
}

export function removeMarks(ids: readonly string[]): void {
  callEngine("Removing marks", (adapter) => adapter.annotationStore()?.remove(ids));
}

export function clearMarks(): void {
  // The ids come from the synced list, so a mark that was added after the last sync stays.
  removeMarks(pageEditStore.get().marks.map(({ id }) => id));
}

export function goToMark(id: string): void {
  const mark = pageEditStore.get().marks.find((candidate) => candidate.id === id);
  if (!mark) return;
  goTo(mark.page + 1);
  callEngine("Select", (adapter) => adapter.select([id], true));
}

/** Asks the person before these marks, or all, are applied. What a colleague marks while the question stands is not meant. */
export function askToRedact(ids: readonly string[] | null): void {
  // The ids are fixed at this moment. Null stands for every mark in the synced list; with none at
  // all, nothing is asked and an earlier question stays as it was.
  const asked = ids ?? pageEditStore.get().marks.map(({ id }) => id);
  if (asked.length > 0) pageEditStore.set({ confirm: asked });
}

/** Marks that are drawn from now on look like this. */
export function setOverlayOptions(patch: Partial<OverlayLook>): void {
  pageEditStore.set(({ overlay }) => ({ overlay: { ...overlay, ...patch } }));
  // `newMark` reads the overlay anew for each mark, but a redaction tool already in hand has to be
  // applied to the engine again.
  if (appStore.get().tool === "redact") applyToolToEngine();
}

/** Whether it was made of words, not drawn. */
export function isOverText(mark: RedactMarkup): boolean {
  const { kind } = redactionStyleOf(mark);
  return kind === "text" || kind === "search";
}

/** What applying a mark does. */
export function redactionAreaOf(mark: RedactMarkup): RedactionArea {
  const { fill, overlayText, textColour, fontSize, align, repeat } = redactionStyleOf(mark);
  return {
    rects: quadRects(mark),
    fill: fill.a === 0 ? null : { ...fill, a: 1 },
    ...(overlayText !== "" && { overlayText }),
    ...{ textColour, fontSize, align, repeat },
  };
}

/** One line of the list of marks. */
export interface MarkRow {
  readonly id: string;
  readonly page: PageNumber;
  readonly kind: RedactionKind;
  readonly label: string;
  /** The text that will stand over the place. */
  readonly overlay: string;
  readonly author: string;
  /** When it was last changed. */
  readonly date: number | null;
}

const KIND_LABELS: Readonly<Record<RedactionKind, string>> = {
  area: "Area",
  page: "Whole page",
  text: "Text",
  search: "Text",
};

/** By page, in ascending order. `previews` are the texts that were read under marks. */
export function markRowsByPage(
  marks: readonly RedactMarkup[],
  previews: ReadonlyMap<string, string>,
): ReadonlyMap<PageNumber, readonly MarkRow[]> {
  const pages = new Map<PageNumber, MarkRow[]>();
  // `toSorted` leaves the caller's list alone and keeps the order of marks on the same page. Since
  // a map keeps the order of insertion, the pages come out ascending too.
  for (const mark of marks.toSorted((a, b) => a.page - b.page)) {
    const { kind, preview, overlayText } = redactionStyleOf(mark);
    // The text stored in the mark wins over the one read from the page. Line breaks and runs of
    // blanks become one blank, and when nothing is left the label falls back to the kind.
    const shown = isOverText(mark) ? (preview || previews.get(mark.id) || "").replace(/\s+/g, " ").trim() : "";
    const page = mark.page + 1;
    const row: MarkRow = {
      ...{ id: mark.id, page, kind, label: shown || KIND_LABELS[kind], overlay: overlayText },
      ...{ author: mark.author ?? "", date: mark.modifiedAt ?? mark.createdAt },
    };
    pages.set(page, [...(pages.get(page) ?? []), row]);
  }
  return pages;
}
