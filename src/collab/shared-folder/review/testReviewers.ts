import { changeTimes, readKeptWork } from "@app/drawings/drafts/draftTexts";
import { putMarkups } from "@app/drawings/save-state/layingOver";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { writeXfdfElement } from "@quorvel/annotations/xfdf/elements/writeElement";
import { serializeXml } from "@quorvel/core/guardedXml";
import { vi } from "vitest";
import { markupIn } from "../markupText";
import type { SharedFolder } from "./folders";
import { SharedMarkups } from "./SharedMarkups";
import { SideFiles } from "./SideFiles";
import type { SavedMarks } from "./savedVersions";

export const PLAN = "Level 2.pdf";

/**
 * The plan is there from the start. list and write are fields, so a subclass has to replace them
 * on the instance, while read can be overridden as usual; size goes through read.
 */
export class TestFolder implements SharedFolder {
  readonly files = new Map([[PLAN, "%PDF"]]);
  list = async () => [...this.files.keys()];
  size = async (name: string) => (await this.read(name)).length;
  write = async (name: string, text: string) => void this.files.set(name, text);
  async read(name: string): Promise<string> {
    const text = this.files.get(name);
    if (text === undefined) throw new Error(`${name} is missing`);
    return text;
  }
}

/** Keeps folders on several computers alike, and sets aside what was written on two of them. */
export class Synchroniser {
  readonly #common = new Map<string, string>();
  readonly #last = new Map<TestFolder, Map<string, string>>();

  sync(folder: TestFolder, computer: string): void {
    const last = this.#last.get(folder) ?? new Map<string, string>();
    for (const [name, text] of [...folder.files]) {
      if (text === last.get(name)) continue;
      const common = this.#common.get(name);
      // A changed file may take the common place if nobody else has changed that since this
      // folder's last sync, or if both say the same. Otherwise it goes under another name, such as
      // "a (PC1's conflicted copy 3).xfdf" when the folder had 3 files then.
      const isFree = common === undefined || common === last.get(name) || common === text;
      this.#common.set(
        isFree ? name : name.replace(/\.xfdf$/, ` (${computer}'s conflicted copy ${last.size}).xfdf`),
        text,
      );
    }
    // This also overwrites the folder's own version of a file in conflict, which by now is kept
    // under the other name.
    for (const [name, text] of this.#common) folder.files.set(name, text);
    // A copy, because the folder's map goes on changing.
    this.#last.set(folder, new Map(folder.files));
  }
}

export const square = (id: string, contents: string, author: string | null = null): Annotation => ({
  ...createAnnotation("square", { id, contents, page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }),
  author,
});

/** The same numbers for the same seed. */
export function random(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // The state stays a whole number from 0 to 2 ** 32 - 1, and the result below the given limit.
    // Seed 1 gives 1015568748, about 0.236 of the range, so a limit of 100 yields 23 and one of 3
    // yields 0.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/** Somebody at a page of their own, in front of the drawing in their copy of the folder. */
export class TestReviewer<Folder extends SharedFolder = TestFolder> {
  drawing = makeDrawing({ name: PLAN, bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  #files: SideFiles;
  /**
   * Bound to the store of this drawing: whoever replaces the drawing must replace this, too.
   */
  #markups = new SharedMarkups(this.drawing.store);
  savedMarks: SavedMarks = new Map();

  constructor(
    readonly person: string,
    readonly id: string,
    readonly folder: Folder,
    /** How far the clock is wrong, in ms. */
    readonly clock = 0,
    public fileMarkups: readonly Annotation[] = [],
  ) {
    this.#files = new SideFiles(folder, PLAN);
    this.drawing.store.add(fileMarkups, { origin: "import" });
  }

  /** With their own clock, where the test has one. */
  #act<Result>(work: () => Result): Result {
    // The work must be synchronous, since the clock is set back right after it. Each act moves the
    // common time on by 1300 ms, so two acts by one clock never fall into the same whole second.
    if (!vi.isFakeTimers()) return work();
    const now = Date.now();
    vi.setSystemTime(now + this.clock);
    const result = work();
    vi.setSystemTime(now + 1300);
    return result;
  }

  draw(id: string, contents: string, author: string | null = this.person): void {
    this.#act(() => this.drawing.store.put([square(id, contents, author)]));
  }

  change(id: string, change: Partial<Annotation>): void {
    // Makes a new object, so whoever still has the earlier markup can read its old text.
    this.#act(() => this.drawing.store.update(id, (markup) => ({ ...markup, ...change }) as Annotation));
  }

  erase(id: string): void {
    this.#act(() => this.drawing.store.remove(id));
  }

  async pass(): Promise<void> {
    const writer = { person: this.person, id: this.id };
    const reading = (await this.#files.readAll(writer))!;
    // Looked up after the reading, so that it fits the current #markups even if the page was
    // reloaded meanwhile.
    const { store, heldIds } = this.drawing;
    this.#act(() =>
      this.#markups.pass(reading, {
        ...{ store, heldIds, person: this.person, now: Date.now() },
        asRead: (id) => this.fileMarkups.find((markup) => markup.id === id),
        // Compares objects, not contents: an equal copy doesn't count as the one from the file.
        isAsRead: (markup) => this.fileMarkups.includes(markup),
        asDrafted: (id) => this.drawing.drafted.get(id),
        savedMarks: (id) => this.savedMarks.get(id) ?? [],
        payloadOf: (markup) => serializeXml(writeXfdfElement(markup)),
        markupOf: markupIn,
      }),
    );
    // If something of their own could not be read, this pass skips the write.
    if (reading.unreadOwn === null) await this.#files.write(this.#markups.entries(), writer);
  }

  /** For the drawing's file. */
  get marksToSave(): SavedMarks {
    return this.#markups.marksToSave(this.drawing.store);
  }

  /** With `drafts`, what was on the sheets is there again; without, only what the drawing's file brings along. */
  reload(drafts: boolean): void {
    const { store, heldIds } = this.drawing;
    this.drawing = makeDrawing({ name: PLAN, bytes: new Uint8Array(1), pageIds: newPageIds(1) });
    this.drawing.store.add(this.fileMarkups, { origin: "import" });
    if (drafts) {
      const markups = store.all();
      // The markups go through XFDF text and come back from that, not as the objects of the old
      // store.
      const draft = { name: PLAN, at: 1, xfdf: writeXfdf(markups), modified: changeTimes(markups) ?? {} };
      putMarkups(this.drawing, [...readKeptWork({ draft, journal: [] })!.markups.values()]);
      // An id can be held without a markup in the store, so the markups alone would not bring all
      // of them back.
      for (const id of heldIds) this.drawing.heldIds.add(id);
    }
    // Whatever the former two remembered is gone, as on a new page; savedMarks stay, as they
    // belong to the file.
    this.#files = new SideFiles(this.folder, PLAN);
    this.#markups = new SharedMarkups(this.drawing.store);
  }

  /** The texts of all markups, sorted. */
  get sheet(): string {
    // Sorting hides the stacking order, which has to be compared by the store's ids.
    return this.drawing.store
      .all()
      .map(({ contents }) => contents)
      .sort()
      .join(" ");
  }
}
