import { toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import { UNREAD_KEY } from "@quorvel/pdf/library/damagedObjects";
import { PDFArray, PDFDict, type PDFDocument, PDFName, type PDFObject, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { type Annotation, FLAG_NAMES, type StampMarkup } from "../../model/markupRecord";
import { decisionOn, decisionsIn, isDatedByDecision, lastOfEach, type ReviewDecision } from "../../model/reviewData";
import { writeXfdfElement } from "../../xfdf/elements/writeElement";
import { readPdfDate } from "../../xfdf/reader/dates";
import { OWN_APPEARANCE_KEY, OWN_XFDF_KEY } from "../ownKeys";
import { measureDictionary } from "../page-measures/rectilinear";
import { textIn } from "../reading/entryValues";
import { HIDING_FLAGS } from "../reading/keptAppearance";
import { isStandIn, pageAnnotations } from "../reading/markupEntries";
import { noteWrittenState, tellsTheSame } from "../reading/writtenState";
import { dateValue, type Entries, rectNumbers, textValue } from "../writtenEntries";
import type { AppearanceWriter, DrawnMarkup } from "./appearanceWriter";
import type { FormerAnnotations } from "./formerAnnotations";
import { boxEntries, entriesForOthers, ownEntries } from "./markupEntries";
import type { MarkupWriteOptions } from "./markupWriteOptions";
import { ContentComparison, dropUnusedInSteps, sameValues } from "./objectGraph";
import { reviewNote, reviewNoteId } from "./reviewNote";
import type { SavedLooks } from "./savedLooks";

const PRINT = 4;
const NO_ZOOM_OR_ROTATE = 8 | 16;

interface PageList {
  /** As the page had it. */
  readonly stored: readonly PDFObject[];
  readonly staying: ReadonlySet<PDFObject>;
  readonly markups: PDFObject[];
  /** The new annotations of markups, by what the page listed for them before. */
  readonly successors: Map<PDFObject, PDFObject>;
}

/** Writes the annotations of one file, one markup after another. */
export class AnnotationWriter {
  /** The markups of each page, in their stacking order. */
  readonly #lists: ReadonlyMap<PDFDict, PageList>;
  readonly #refs = new Map<string, PDFRef>();
  /** What stood before in the objects that were written anew. */
  readonly #overwritten = new Map<PDFRef, PDFObject>();
  readonly #firstNew: number;
  /** Answers that lie below what they answer, which had no object yet. */
  readonly #early: Annotation[] = [];

  constructor(
    private readonly document: PDFDocument,
    private readonly former: FormerAnnotations,
    private readonly looks: SavedLooks,
    private readonly appearances: AppearanceWriter,
    private readonly options: MarkupWriteOptions,
  ) {
    // Of a page that stands in the file twice, the first place counts.
    const pages = document.getPages().map(({ node }, page) => [node, page] as const);
    const listOf = (node: PDFDict, page: number): PageList => {
      const stored = pageAnnotations(node);
      return { stored, staying: new Set(former.staying(stored, page)), markups: [], successors: new Map() };
    };
    this.#lists = new Map(pages.toReversed().map(([node, page]) => [node, listOf(node, page)]));
    this.#firstNew = document.context.largestObjectNumber + 1;
  }

  /** Writes a markup that has an annotation subtype. */
  async write(markup: Annotation): Promise<void> {
    const untouched = this.former.untouched(markup.id);
    if (untouched) {
      const { ref, annotation } = untouched;
      const list = this.#listOf(markup.page);
      list?.markups.push(ref ?? annotation);
      if (!ref) return;
      this.#refs.set(markup.id, ref);
      // It was deleted and has come back, but not the notes on it.
      if (!list?.staying.has(ref)) this.#noteDecisions(markup, ref, false);
      return;
    }
    const former = this.former.get(markup.id);
    const annotation = await this.#annotation(markup);
    const ref = this.add(markup.page, markup.id, annotation);
    if (markup.inReplyTo !== null && !annotation.has(PDFName.of("IRT"))) this.#early.push(markup);
    const ownXfdf = PDFName.of(OWN_XFDF_KEY);
    const isChanged = !former || !sameValues(former.get(ownXfdf), annotation.get(ownXfdf));
    this.#noteDecisions(markup, ref, isChanged);
  }

  #noteDecisions(markup: Annotation, ref: PDFRef, isChanged: boolean): void {
    for (const decision of this.#decisionsToNote(markup, isChanged)) {
      const id = this.#freeNoteId(markup);
      const look = this.options.hidesNothing ? this.#emptyLook() : null;
      this.add(markup.page, id, this.#dictionary(reviewNote(id, markup, ref, decision, look)));
    }
  }

  #emptyLook(): PDFRef {
    const { context } = this.document;
    return context.register(context.stream("", { Type: "XObject", Subtype: "Form", BBox: [0, 0, 0, 0] }));
  }

  /** What the file doesn't tell yet, the newest at the end: several people may have decided since it was saved. */
  #decisionsToNote(markup: Annotation, isChanged: boolean): ReviewDecision[] {
    const status = markup.inReplyTo === null ? this.options.status?.(markup) : undefined;
    if (!status) return [];
    const isTold = this.former.tellsStatus(markup.id);
    const newest = isTold ? null : decisionOn(markup, status);
    const known = isChanged ? lastOfEach(decisionsIn(markup.data)) : [];
    // Readers take the newest one for the status.
    if (isTold && known.at(-1)?.status !== status) return [];
    if (!isTold && !newest) return [];
    const others = known.filter(
      (decision) => decision.author !== newest?.author && !this.former.tellsDecision(markup.id, decision),
    );
    const decisions = newest ? [...others, newest] : others;
    const isToldByNone = !this.former.hasOtherDecisions(markup.id) && decisions.every((one) => one.status === "open");
    return isToldByNone ? [] : decisions;
  }

  /** Another person's decision may have been noted from here, too. */
  #freeNoteId(markup: Annotation): string {
    const usual = reviewNoteId(markup);
    let id = usual;
    for (let count = 2; this.former.stayingRef(id) || this.#refs.has(id); count++) id = `${usual}-${count}`;
    return id;
  }

  /** What another program has made of a link stays until somebody changes it here. */
  addLink({ page, id }: Annotation, link: PDFDict): void {
    const former = this.former.get(id);
    const key = PDFName.of(OWN_XFDF_KEY);
    this.add(page, id, former && sameValues(former.get(key), link.get(key)) ? former : link);
  }

  add(page: number, id: string, annotation: PDFDict): PDFRef {
    const { context } = this.document;
    const formerRef = this.former.takeRef(id);
    const before = formerRef && context.lookup(formerRef);
    const ref = formerRef ?? context.nextRef();
    if (before) this.#overwritten.set(ref, before);
    context.assign(ref, annotation);
    this.#refs.set(id, ref);
    const list = this.#listOf(page);
    const stored = this.former.storedOn(page, id);
    list?.markups.push(ref);
    if (stored && stored !== ref) list?.successors.set(stored, ref);
    return ref;
  }

  /** What was written for a markup; null where its annotation wasn't read, or has no object of its own. */
  annotationOf(id: string): PDFDict | null {
    const ref = this.#refs.get(id);
    const annotation = ref && this.document.context.lookup(ref);
    return annotation instanceof PDFDict && !isStandIn(annotation) ? annotation : null;
  }

  #listOf(page: number): PageList | undefined {
    return this.#lists.get(this.document.getPage(page).node);
  }

  /** Puts the annotations onto their pages. What came out as it was before stays as it was. */
  async finish(): Promise<void> {
    const { context } = this.document;
    for (const markup of this.#early) {
      const annotation = this.annotationOf(markup.id);
      if (!annotation || this.#isAnsweredBy(annotation, this.#parentOf(markup))) continue;
      for (const [key, value] of this.#dictionary(this.#replyEntries(markup)).entries()) annotation.set(key, value);
    }
    const comparison = new ContentComparison(context);
    for (const [ref, before] of this.#overwritten) {
      if (comparison.same(before, context.lookup(ref))) context.assign(ref, before);
    }
    const lists = Array.from(this.#lists, ([node, { stored, staying, markups, successors }]) => {
      const written = new Set(markups);
      /** Two annotations can have one successor, which is listed once. What the page lists twice stays so. */
      const origins = new Map<PDFObject, PDFObject>();
      const before = stored.flatMap((former) => {
        const entry = successors.get(former) ?? former;
        const origin = origins.get(entry) ?? former;
        origins.set(entry, origin);
        return origin === former && (staying.has(entry) || written.has(entry)) ? [entry] : [];
      });
      return { node, stored, list: inTheirPlaces(before, markups) };
    });
    const used = lists.flatMap(({ list }) => list);
    await dropUnusedInSteps(context, this.#firstNew, [
      ...used,
      ...used.flatMap((annotation) => context.lookup(annotation) ?? []),
    ]);

    const key = PDFName.of("Annots");
    for (const { node, stored, list } of lists) {
      if (list.length === stored.length && list.every((annotation, at) => annotation === stored[at])) continue;
      // Into the page itself: a changed list in an object of its own breaks earlier signatures.
      if (list.length > 0) node.set(key, context.obj(list));
      else node.delete(key);
      setAsideOddContents(node);
    }
  }

  #dictionary(entries: Entries): PDFDict {
    return this.document.context.obj(entries);
  }

  async #annotation(markup: Annotation): Promise<PDFDict> {
    const settled = this.former.settled(markup.id);
    if (settled) return settled;
    const drawn = this.looks.of(markup);
    const former = this.former.get(markup.id);
    if (!drawn && !this.looks.kept(markup)) return this.#changed(former!, this.#contextEntries(markup));
    const annotation = drawn ? this.#dictionary(await this.#entries(markup, drawn)) : this.#updated(former!, markup);
    if (drawn) for (const [key, value] of this.former.unknownEntries(markup)) annotation.set(key, value);
    if (former && isDatedByDecision(markup) && tellsTheSame(former, annotation)) keepDate(former, annotation);
    noteWrittenState(annotation);
    return annotation;
  }

  async #entries(markup: Annotation, drawn: DrawnMarkup): Promise<Entries> {
    const picture = this.former.picture(markup);
    const isKept = picture !== null && (picture.stream !== null || !this.options.drawsNamedIcons);
    const appearance = isKept ? picture : await this.appearances.write(drawn);
    const rect = appearance?.rect ?? markup.rect;
    return {
      ...entriesForOthers(markup, writeXfdfElement(markup), this.looks.subtypeOf(markup)),
      ...this.#stampName(markup),
      ...ownEntries(markup),
      ...this.#contextEntries(markup),
      ...this.looks.entries(markup),
      Rect: rectNumbers(rect),
      ...boxEntries(markup, rect),
      AP: appearance?.stream ? { N: appearance.stream } : undefined,
    };
  }

  /** Other programs know their stamps by names that are written here in plain letters alone. */
  #stampName(markup: Annotation): Entries {
    const name = markup.type === "stamp" ? this.former.get(markup.id)?.lookup(PDFName.of("Name")) : undefined;
    return name instanceof PDFName && name.decodeText() === (markup as StampMarkup).name ? { Name: name } : {};
  }

  /** What depends on more than the markup itself. */
  #contextEntries(markup: Annotation): Entries {
    return {
      ...this.#replyEntries(markup),
      Popup: this.former.popup(markup.id),
      F: this.#flags(markup),
      OC: this.#carried(markup, (id) => this.former.layer(id)),
      Measure: this.#measure(markup),
    };
  }

  /** Brings up to date what an annotation says beside its look, which stays. */
  #updated(former: PDFDict, markup: Annotation): PDFDict {
    return this.#changed(former, {
      ...ownEntries(markup),
      [OWN_APPEARANCE_KEY]: true,
      Popup: this.former.popup(markup.id),
      IRT: this.#parentOf(markup),
      ...(markup.flags.hidden && { F: this.#flags(markup) }),
      ...(textIn(former, "T") !== markup.author && { T: textValue(markup.author) }),
      ...(textIn(former, "Subj") !== markup.subject && { Subj: textValue(markup.subject) }),
      ...(readPdfDate(textIn(former, "M")) !== markup.modifiedAt && { M: dateValue(markup.modifiedAt) }),
    });
  }

  /** A copy with other entries; those without a value are gone. */
  #changed(former: PDFDict, entries: Entries): PDFDict {
    const annotation = former.clone();
    const updated = this.#dictionary(entries);
    for (const key of Object.keys(entries).map((name) => PDFName.of(name))) {
      const value = updated.get(key);
      if (value) annotation.set(key, value);
      else if (annotation.has(key)) annotation.delete(key);
    }
    return annotation;
  }

  #parentOf({ inReplyTo }: Annotation): PDFRef | undefined {
    return inReplyTo === null ? undefined : (this.#refs.get(inReplyTo) ?? this.former.stayingRef(inReplyTo));
  }

  /** Other programs may never come out of answers that go in a circle. */
  #isAnsweredBy(annotation: PDFDict, answer: PDFRef | undefined): boolean {
    const passed = new Set<PDFObject>();
    let next = this.document.context.lookup(answer);
    while (next instanceof PDFDict && !passed.has(next)) {
      passed.add(next);
      next = next.lookup(PDFName.of("IRT"));
    }
    return passed.has(annotation);
  }

  #replyEntries(markup: Annotation): Entries {
    const parent = this.#parentOf(markup);
    const state = markup.type === "text" && markup.inReplyTo !== null ? markup.state : null;
    return {
      IRT: parent,
      RT: parent && (markup.replyType === "group" ? "Group" : "R"),
      State: textValue(state),
      StateModel: state && markup.type === "text" ? textValue(markup.stateModel) : undefined,
    };
  }

  /** What the markup doesn't say of being shown is as in the annotation that it was read from; so is a lock that it has. */
  #flags(markup: Annotation): number {
    const { flags } = markup;
    const own = FLAG_NAMES.reduce((word, name, bit) => (flags[name] ? word | (1 << bit) : word), 0);
    const carried = this.#carried(markup, (id) => this.former.flags(id)) ?? PRINT;
    const showing = own & (PRINT | HIDING_FLAGS) || (carried & PRINT ? PRINT : carried & HIDING_FLAGS);
    const ofNotes = this.looks.subtypeOf(markup) === "Stamp" ? NO_ZOOM_OR_ROTATE : 0;
    return showing | (own & carried & ~(PRINT | HIDING_FLAGS | ofNotes));
  }

  #carried<T>({ id }: Pick<Annotation, "id">, read: (id: string) => T | null | undefined): T | undefined {
    const from = this.options.layerFrom?.(id);
    return read(id) ?? (from ? read(from) : undefined) ?? undefined;
  }

  #measure(markup: Annotation): PDFDict | undefined {
    if (!markup.measure) return undefined;
    try {
      const measure = this.options.measure?.(markup) ?? toPdfMeasure(markup.measure.settings);
      return measureDictionary(this.document.context, measure);
    } catch {
      return undefined; // the markup's own XFDF still tells its measure
    }
  }
}

/** A decision stands in a note of its own: to others the markup that it is about is as old as before. */
function keepDate(before: PDFDict, annotation: PDFDict): void {
  const key = PDFName.of("M");
  const date = before.get(key);
  if (date) annotation.set(key, date);
  else annotation.delete(key);
}

/**
 * Puts markups into a page's list, where form fields and links stand between them: each place that a markup had goes to one
 * again, and a new one comes right below the next that was there before.
 */
function inTheirPlaces(before: readonly PDFObject[], markups: readonly PDFObject[]): PDFObject[] {
  const known = new Set(before);
  const left = new Set(markups);
  const list: PDFObject[] = [];
  let next = 0;
  for (const entry of before) {
    if (!left.delete(entry)) list.push(entry);
    else {
      do list.push(markups[next++]);
      while (!known.has(markups[next - 1]));
    }
  }
  return [...list, ...markups.slice(next)];
}

/** Some programs show nothing of a page whose content can't be any, and so none of its markups. */
function setAsideOddContents(page: PDFDict): void {
  const [key, unread] = [PDFName.of("Contents"), PDFName.of(UNREAD_KEY)];
  const contents = page.get(key);
  if (!contents || contents instanceof PDFRef || contents instanceof PDFArray) return;
  const list = page.get(unread);
  page.delete(key);
  page.set(unread, page.context.obj([contents, ...(list instanceof PDFArray ? list.asArray() : [])]));
}
