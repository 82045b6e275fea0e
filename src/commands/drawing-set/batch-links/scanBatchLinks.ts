import {
  BATCH_ATTRIBUTE,
  type BatchLink,
  type BatchLinkChange,
  readBatchMark,
  reviewBatchLinks,
} from "@app/model/sheets/batchMarks";
import { buildTitleIndex, findDetailTitle, type TitleIndex } from "@app/model/sheets/detailTitles";
import { buildSheetIndex, type SheetIndex, sheetKey } from "@app/model/sheets/title-blocks/sheetReferences";
import { labelAsTitle } from "@app/model/sheets/titleWords";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { wait } from "@quorvel/core/events/wait";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectCentre, rectContainsPoint } from "@quorvel/core/geometry/rect";
import { attributeOf } from "@quorvel/core/guardedXml";
import { type LinkRecord, linkFromXfdf } from "@quorvel/core/links/linkRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type LinkedSheet, linkTargetBetween, sheetOfLink } from "../link-review/setLinks";
import { drawingSetState, isInSet, pathOfMember, type SetMember } from "../open-set/openSet";
import { visitMembers } from "../open-set/visiting";
import { SheetReader, type SheetText } from "./readSheet";
import { findNumbers, findTitles, type SheetReference } from "./referencesInText";

/** A link that could be made. Sheets are named by their place in the run. */
export interface LinkCandidate extends SheetReference {
  readonly id: string;
  readonly page: PageIndex;
  /** Where on its sheet the detail is. */
  readonly at: Point | null;
  readonly on: boolean;
}

export interface ReadDrawing extends Pick<Drawing, "pageIds"> {
  readonly drawing: Drawing;
}

export interface BatchScan {
  /** In their order; without a set they are the pages of the drawing. */
  readonly sheets: readonly LinkedSheet[];
  /** What each sheet is called in lists. */
  readonly names: readonly string[];
  readonly isSet: boolean;
  /** The drawing that was read, with its pages of that time; null for a set. */
  readonly readFrom: ReadDrawing | null;
  readonly index: SheetIndex;
  readonly candidates: readonly LinkCandidate[];
  /** How many references had a link already. */
  readonly skipped: number;
  /** How many titles name more than one sheet. */
  readonly ambiguous: number;
  /** How many links of earlier runs there are, and what has to happen to some. */
  readonly marked: number;
  readonly changes: readonly BatchLinkChange[];
  readonly readCount: number;
  readonly leftOut: LeftOutFiles;
}

/** The names of a set's files that weren't read. */
export interface LeftOutFiles {
  /** Their text or markups weren't there in time. */
  readonly loading: readonly string[];
  readonly unopened: readonly string[];
}

export interface ScanOptions {
  readonly withTitles: boolean;
  readonly signal: AbortSignal;
  readonly onProgress: (done: number, total: number) => void;
  /** All links of a page of the drawing in front, those of its file too. */
  readonly readLinks: (page: PageIndex) => Promise<readonly LinkRecord[]>;
}

const MAX_CANDIDATES = 20_000;
const SLICE_MS = 20;
const LOADING_MS = 15_000;
const LOADING_STEP_MS = 50;
const LINK_MARGIN = 0.5;

/** What is known of one sheet of the run. */
interface RunSheet extends LinkedSheet {
  /** Null when it wasn't read. */
  readonly text: SheetText | null;
  readonly links: readonly LinkRecord[];
}

/**
 * Looks in the text of every sheet for the sheets that it names: in the drawing in front, or in all drawings of its set.
 * Null when nothing could be read, or when it was cancelled.
 */
export async function scanBatchLinks(options: ScanOptions): Promise<BatchScan | null> {
  const isSet = isInSet();
  const run = new ScanRun(options, options.withTitles);
  if (isSet) await run.readSet();
  else await run.readFront();
  if (options.signal.aborted || run.isEmpty) return null;
  return run.result(isSet);
}

class ScanRun {
  readonly #pause = pauseEvery(SLICE_MS);
  readonly #reader: SheetReader;
  readonly #loading: string[] = [];
  readonly #unopened: string[] = [];
  readonly #marked: { readonly from: LinkedSheet; readonly link: LinkRecord; readonly mark: string }[] = [];
  #sheets: RunSheet[] = [];
  #readFrom: ReadDrawing | null = null;
  #done = 0;

  constructor(
    private readonly options: ScanOptions,
    private readonly withTitles: boolean,
  ) {
    this.#reader = new SheetReader(withTitles);
  }

  get isEmpty(): boolean {
    return !this.#sheets.some(({ text }) => text);
  }

  async readFront(): Promise<void> {
    const drawing = frontDrawing();
    if (!drawing) return;
    const { pageIds } = drawing;
    const sheets = await this.#readDrawing(null, drawing);
    // With some of its sheets alone, links to the others would seem to lead nowhere.
    if (frontDrawing() !== drawing || drawing.pageIds !== pageIds) return;
    this.#readFrom = { drawing, pageIds };
    this.#sheets = sheets;
  }

  /** Drawings whose files nobody has picked can't be read, but others may name their sheets. */
  async readSet(): Promise<void> {
    const read = new Map<SetMember, readonly RunSheet[]>();
    const present = drawingSetState().members.filter(({ file }) => file);
    const visit = async (member: SetMember, drawing: Drawing) => {
      read.set(member, await this.#readDrawing(member, drawing));
    };
    await visitMembers(present, visit, this.options.signal);
    if (this.options.signal.aborted) return;
    for (const member of present) if (!read.has(member)) this.#unopened.push(pathOfMember(member) ?? "a member");
    const { rows, members } = drawingSetState();
    this.#sheets = rows.map((row) => {
      const member = members[row.entry]!;
      return read.get(member)?.[row.page - 1] ?? { member, page: row.page - 1, text: null, links: [] };
    });
  }

  async #readDrawing(member: SetMember | null, drawing: Drawing): Promise<RunSheet[]> {
    const handles = await untilThere(() => readyHandles(drawing), this.options.signal);
    const pageCount = drawing.pageIds.length;
    const sheets: RunSheet[] = [];
    if (!handles) {
      if (!this.options.signal.aborted) this.#loading.push(drawing.name || "a member");
      return sheets;
    }
    const labels = pagePanelStore.get().facts?.labels ?? [];
    const total = 2 * (member ? drawingSetState().rows.length : pageCount);
    for (let page = 0; page < pageCount; page++) {
      if (this.options.signal.aborted || frontDrawing() !== drawing) break;
      const text = await this.#reader.read(handles, page, labels[page] ?? null);
      const links = await this.options.readLinks(page).catch(() => []);
      sheets.push({ member, page, text, links });
      this.options.onProgress(Math.min(++this.#done, total), total);
      await this.#pause();
    }
    this.#noteMarked(member, handles);
    return sheets;
  }

  #noteMarked(member: SetMember | null, handles: EngineHandles): void {
    for (const markup of handles.markup?.store.all() ?? []) {
      const mark = markup.type === "unknown" ? attributeOf(markup.element, BATCH_ATTRIBUTE) : null;
      const link = mark !== null && markup.type === "unknown" ? linkFromXfdf(markup.element) : null;
      if (!link || mark === null) continue;
      const from = { member, page: markup.page };
      this.#marked.push({ from, link: { ...link, id: markup.id, page: markup.page }, mark });
    }
  }

  async result(isSet: boolean): Promise<BatchScan | null> {
    const sheets = this.#sheets;
    const infos = sheets.map((sheet) => (isSet ? infoInSet(sheet) : sheet.text));
    const index = buildSheetIndex(infos);
    // Over a set the links of earlier runs are always checked, those by title too.
    const titles =
      this.withTitles || isSet
        ? buildTitleIndex(infos.map((info) => ({ title: info?.title, label: labelAsTitle(info?.label) })))
        : null;
    const candidates: LinkCandidate[] = [];
    let skipped = 0;
    for (const [page, { text, links }] of sheets.entries()) {
      if (this.options.signal.aborted) return null;
      if (candidates.length >= MAX_CANDIDATES) break;
      const linked = links.flatMap(({ rect, target }) => {
        const place = this.#placeOf(sheetOfLink(sheets[page]!, target));
        return place === null ? [] : [{ rect, target: place }];
      });
      for (const reference of text ? this.#referencesOn(text, page, index, titles) : []) {
        const centre = rectCentre(reference.rect);
        if (
          linked.some((link) => link.target === reference.target && rectContainsPoint(link.rect, centre, LINK_MARGIN))
        )
          skipped++;
        else if (candidates.length < MAX_CANDIDATES)
          candidates.push(this.#candidate(reference, page, candidates.length));
      }
      this.options.onProgress(sheets.length + page + 1, 2 * sheets.length);
      await this.#pause();
    }
    const marked = this.#knownLinks();
    const reviewed = marked.filter(({ mark, target }) => {
      // Nobody knows what a sheet is called that couldn't be read.
      const isRead = target === null || sheets[target]!.text !== null;
      return isRead && (titles !== null || mark.via === "number");
    });
    return {
      readFrom: this.#readFrom,
      sheets: sheets.map(({ member, page }) => ({ member, page })),
      names: isSet ? sheets.map((_, place) => String(place + 1)) : pageNames(),
      isSet,
      index,
      candidates,
      skipped,
      ambiguous: candidates.filter(({ choices }) => choices && choices.length > 1).length,
      marked: marked.length,
      changes: reviewBatchLinks(reviewed, index, titles).map((change) => {
        const { link, target } = change;
        return target === null || this.#canLink(link.page, target) ? change : { ...change, isOutOfReach: true };
      }),
      readCount: sheets.filter(({ text }) => text !== null).length,
      leftOut: { loading: this.#loading, unopened: this.#unopened },
    };
  }

  /** The links of earlier runs, but for those to files that this run doesn't know. */
  #knownLinks(): BatchLink[] {
    return this.#marked.flatMap(({ from, link, mark }): BatchLink[] => {
      const [read, page] = [readBatchMark(mark), this.#placeOf(from)];
      const to = sheetOfLink(from, link.target);
      const target = this.#placeOf(to);
      const leadsAway = target === null && link.target.kind === "remote" && !this.#isPageGone(to);
      return read && page !== null && !leadsAway ? [{ id: link.id, page, mark: read, target }] : [];
    });
  }

  /** Of a drawing that wasn't read nobody knows how many pages it has. */
  #isPageGone(sheet: LinkedSheet | null): boolean {
    const { set, members } = drawingSetState();
    const entry = sheet?.member && set?.entries[members.indexOf(sheet.member)];
    return (
      !!entry && sheet.page >= entry.pages && this.#sheets.some(({ member, text }) => text && member === sheet.member)
    );
  }

  #referencesOn(
    { words }: SheetText,
    page: PageIndex,
    index: SheetIndex,
    titles: TitleIndex | null,
  ): readonly SheetReference[] {
    const numbers = findNumbers(words, page, index);
    const found = this.withTitles && titles ? [...numbers, ...findTitles(words, page, titles, numbers)] : numbers;
    return found.filter(({ target }) => this.#canLink(page, target));
  }

  #canLink(page: PageIndex, target: PageIndex): boolean {
    return linkTargetBetween(this.#sheets[page]!, this.#sheets[target]!, null) !== null;
  }

  /** A detail is looked for in the same file only: no link to another one can name a place. */
  #candidate(reference: SheetReference, page: PageIndex, count: number): LinkCandidate {
    const { detail, target } = reference;
    const [from, to] = [this.#sheets[page]!, this.#sheets[target]!];
    const isNear = from.member === to.member && detail !== null && to.text !== null;
    const at = isNear ? (findDetailTitle(to.text.words, detail, to.text.sheet)?.at ?? null) : null;
    return { ...reference, id: `bl${count + 1}`, page, at, on: !reference.choices };
  }

  #places: Map<SetMember | null, Map<PageIndex, PageIndex>> | null = null;

  #placeOf(sheet: LinkedSheet | null): PageIndex | null {
    if (!sheet) return null;
    if (!this.#places) {
      this.#places = new Map();
      for (const [place, { member, page }] of this.#sheets.entries()) {
        const places = this.#places.get(member) ?? new Map<PageIndex, PageIndex>();
        this.#places.set(member, places.set(page, place));
      }
    }
    return this.#places.get(sheet.member)?.get(sheet.page) ?? null;
  }
}

/**
 * What the set calls a sheet goes before what its title block seems to say, unless that is no number: other programs label
 * pages "Layout1", or with number and title.
 */
function infoInSet({ member, page, text }: RunSheet) {
  const { set, members } = drawingSetState();
  const entry = member && set?.entries[members.indexOf(member)];
  const known = entry?.sheets?.find((sheet) => sheet.page === page + 1);
  const number = known?.number !== undefined && sheetKey(known.number) !== null ? known.number : null;
  return {
    number: number ?? text?.number ?? null,
    title: text?.title ?? known?.name ?? null,
    label: text?.label ?? null,
    named: number !== null,
  };
}

function pageNames(): readonly string[] {
  return appStore.get().doc.pages.map(({ label }, page) => label.replace(/^Sheet /, "") || String(page + 1));
}

/** Without the drawing's own markups nobody knows which links it has; without its labels not what its sheets are called. */
function readyHandles(drawing: Drawing): EngineHandles | null {
  const { facts, factsError } = pagePanelStore.get();
  const hasLabels = factsError !== null || facts?.labels.length === drawing.pageIds.length;
  if (frontDrawing() !== drawing || drawing.ownMarkups === "unread" || !hasLabels) return null;
  const handles = engineFor(drawing).engineHandles();
  return handles?.text ? handles : null;
}

/** Null when it isn't there in time. */
async function untilThere<Value>(find: () => Value | null, signal: AbortSignal): Promise<Value | null> {
  const end = performance.now() + LOADING_MS;
  for (;;) {
    const value = find();
    if (value !== null || signal.aborted || performance.now() > end) return value;
    await wait(LOADING_STEP_MS);
  }
}
