/*
 * Takes a list of PDFs through the steps of an action, one file after the other, and gives one
 * record per file whether it was done, failed or was cancelled. The bytes of a file go from its
 * loader through each step in turn, then to the save callback or into the record. The files of a
 * run share a pool for OCR, a count of numbered pages, the names given so far and a cancelled
 * flag, so their order matters. A failure ends only its own file, while a cancellation also
 * reaches the files after it.
 */
import { stillKeepsClaims } from "@app/adapter/documents/file-work/fileWork";
import { readableBytes } from "@app/adapter/documents/lifecycle/fileBytes";
import { uniqueName } from "@app/model/uniqueName";
import { countText } from "@app/model/wording";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { BatesNumbering } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { batesNumber } from "@quorvel/editing/pages/output/stamps/stampTexts";
import type { BatchAction } from "../action-lists/checkAction";
import { Cancelled } from "../steps/cancelled";
import type { Logo } from "../steps/logo";
import { PageOcrPool } from "../steps/ocrPool";
import { lookAtFile, runStep } from "../steps/runStep";
import { type BatchStep, type StepKind, toolByKind } from "../steps/stepTools";
import type { FileRecord, StepRecord } from "./batchRecords";
import { batesOutputName, cleanNumbering } from "./outputNames";

/**
 * The comparisons are strict, so exactly 500 files or a file of exactly 1024³ bytes still pass.
 * runBatch doesn't check these limits itself: callers ask checkBatchFiles first.
 */
const RUN_LIMITS = { files: 500, fileBytes: 1_073_741_824, totalBytes: 2_147_483_648 } as const;

export interface BatchFile {
  readonly name: string;
  readonly size: number;
  /** Called when its turn comes. */
  readonly load: () => Promise<Uint8Array>;
}

/** The sentence that says why these files can't be run; null when they can. */
export function checkBatchFiles(files: readonly Pick<BatchFile, "name" | "size">[]): string | null {
  if (files.length === 0) return "Choose at least one PDF";
  if (files.length > RUN_LIMITS.files) return `At most ${RUN_LIMITS.files} files at a time`;
  const large = files.find(({ size }) => size > RUN_LIMITS.fileBytes);
  if (large) return `${large.name} is larger than 1 GB`;
  // Three files of 800 MiB each pass the check above, but fail here with 2400 MiB against 2048.
  const total = files.reduce((sum, { size }) => sum + size, 0);
  return total > RUN_LIMITS.totalBytes ? "The files together are larger than 2 GB" : null;
}

/** All counted from 1. */
export interface BatchProgress {
  readonly file: number;
  readonly files: number;
  readonly step: number;
  readonly steps: number;
  readonly name: string;
  /**
   * Given only in reports from within a step. The report at the start of a step leaves both out.
   */
  readonly page?: number;
  readonly pages?: number;
}

export interface BatchOptions {
  readonly onProgress?: (progress: BatchProgress) => void;
  readonly isCancelled?: () => boolean;
  readonly logo?: Logo | null;
  /** Names the results after the numbers of their pages. */
  readonly bates?: BatesNumbering | null;
  /** Saves a result as soon as it is there, and gives its name. Without it the results stay in the records. */
  readonly save?: (name: string, bytes: Uint8Array) => Promise<string>;
  /** Hears of every file, in their order. */
  readonly onFileDone?: (record: FileRecord) => void;
}

const MOST_WORKERS = 4;
const NO_PDF = "Could not be read as a PDF";

/** What these write on a page is no text that a scan has brought along. */
const STAMPING: ReadonlySet<StepKind> = new Set(["header", "watermark", "bates"]);

/** Runs the steps of an action over one file after the other. A file that fails is told in its record, and the rest goes on. */
export async function runBatch(
  action: Pick<BatchAction, "steps">,
  files: readonly BatchFile[],
  options: BatchOptions = {},
): Promise<FileRecord[]> {
  const run = new BatchRun(action.steps, files, options);
  try {
    const records: FileRecord[] = [];
    for (const index of files.keys()) {
      const record = await run.file(index);
      records.push(record);
      options.onFileDone?.(record);
    }
    return records;
  } finally {
    // Also reached when onFileDone throws, so that the OCR pool is closed in any case.
    await run.end();
  }
}

/**
 * The state of one run. Page count, names and cancelled flag only move forward, so file() is
 * called once per index, in order and never in parallel, and end() comes last.
 */
class BatchRun {
  readonly #ocr: PageOcrPool | null;
  readonly #numbering: Required<BatesNumbering> | null;
  readonly #names = new Set<string>();
  /** Of the files so far, while they are named after their pages. */
  #numberedPages = 0;
  #isCancelled = false;

  constructor(
    private readonly steps: readonly BatchStep[],
    private readonly files: readonly BatchFile[],
    private readonly options: BatchOptions,
  ) {
    // One core stays free for the rest: 8 cores give 4 workers, 3 give 2, and an unknown count is
    // taken as 2 and gives 1.
    const cores = Math.floor(globalThis.navigator?.hardwareConcurrency ?? 2);
    const workers = Math.max(1, Math.min(MOST_WORKERS, cores - 1));
    this.#ocr = steps.some(({ kind }) => kind === "ocr") ? new PageOcrPool(workers) : null;
    // The options of the first Bates step win over those of the run, so that file names and stamps
    // follow the same numbering.
    const stamped = steps.find(({ kind }) => kind === "bates")?.options;
    this.#numbering = options.bates ? cleanNumbering({ ...options.bates, ...stamped }) : null;
  }

  async end(): Promise<void> {
    await this.#ocr?.close();
  }

  async file(index: number): Promise<FileRecord> {
    const { name, size } = this.files[index];
    const steps: StepRecord[] = [];
    // The copies made of this record below keep the same steps array, so steps added later show up
    // in them too. `after` starts as the old size, which is what a failed or cancelled file
    // reports.
    const record: FileRecord = {
      name,
      outName: `${name.replace(/\.pdf$/i, "")} (batch).pdf`,
      before: size,
      after: size,
      status: "done",
      steps,
    };
    // Files after a cancellation are never loaded, but still get a record.
    if (this.#isStopped()) return { ...record, status: "cancelled" };
    let outName = record.outName;
    let usedUp: string | null = null;
    try {
      const before = await this.#read(index, steps);
      // Read before #nextName moves the count on; #numbersFrom needs the moved count. With 10
      // pages so far, a start of 100 and a file of 5 pages, firstPage is 10, firstNumber 110, and
      // the count becomes 15.
      const firstPage = this.#numberedPages;
      const firstNumber = this.#numbering && this.#numbering.start + firstPage;
      outName = this.#nextName(before.pages) ?? outName;
      usedUp = this.#numbersFrom(firstPage);
      const output = await this.#runSteps(index, before.bytes, { steps, firstNumber });
      const done = { ...record, outName, after: output.length, isDamaged: before.isDamaged };
      // With a save callback the record leaves the bytes out, so a long run doesn't collect its
      // results in memory.
      return this.options.save ? { ...done, savedAs: await this.#save(outName, output, steps) } : { ...done, output };
    } catch (error) {
      // Its steps say why.
      this.#isCancelled ||= error instanceof Cancelled;
      // Later files go on behind them: whoever misses the numbers finds them here.
      if (usedUp) steps.push({ step: "Bates numbers", status: "used up", note: `No page has ${usedUp}` });
      // A file that failed to open took no numbers, so usedUp is still null and outName the plain
      // one.
      return { ...record, outName, status: error instanceof Cancelled ? "cancelled" : "failed" };
    }
  }

  #isStopped(): boolean {
    // Once true it stays true, even if the callback later says otherwise.
    this.#isCancelled ||= this.options.isCancelled?.() === true;
    return this.#isCancelled;
  }

  #read(index: number, steps: StepRecord[]) {
    return inStep(steps, "Open", async () => {
      const bytes = await this.files[index].load().catch((cause) => {
        throw new Error("Could not be read", { cause });
      });
      const seen = await lookAtFile(bytes);
      if (!seen.isDamaged) return seen;
      const readable = await readableBytes(bytes, this.files[index].name).catch((cause) => {
        throw new Error(NO_PDF, { cause });
      });
      const { pages } = await lookAtFile(readable.bytes); // it may have found more, or fewer
      // Thrown before any numbers are taken, so the next file starts where this one would have.
      if (pages === 0) throw new Error(NO_PDF);
      const note = `The file is damaged: the result has what could be read, ${countText(pages, "page")}`;
      steps.push({ step: "Open", status: "done", note });
      return { bytes: readable.bytes, pages, isDamaged: true };
    });
  }

  #nextName(pages: number): string | null {
    if (!this.#numbering) return null;
    const first = this.#numberedPages;
    // A file without pages still takes one number; otherwise its last page would come before its
    // first.
    this.#numberedPages += Math.max(1, pages);
    return uniqueName(batesOutputName(this.#numbering, first, this.#numberedPages - 1), this.#names);
  }

  /** The numbers of the pages from one on; null while nothing is named after them. */
  #numbersFrom(first: number): string | null {
    if (!this.#numbering) return null;
    // The set merges both ends for a single page, which gives one number instead of a range.
    const ends = new Set([first, this.#numberedPages - 1]);
    return Array.from(ends, (page) => batesNumber(this.#numbering!, page)).join(" to ");
  }

  async #runSteps(
    index: number,
    before: Uint8Array,
    { steps, firstNumber }: { readonly steps: StepRecord[]; readonly firstNumber: number | null },
  ): Promise<Uint8Array> {
    let bytes = before;
    let unstamped = before;
    for (const [place, step] of this.steps.entries()) {
      // Thrown outside inStep, so a stop between two steps adds no step to the record.
      if (this.#isStopped()) throw new Cancelled();
      const progress = {
        file: index + 1,
        files: this.files.length,
        step: place + 1,
        steps: this.steps.length,
        name: this.files[index].name,
      };
      this.options.onProgress?.(progress);
      await yieldToLoop(); // so that the page can show it
      const label = toolByKind(step.kind)?.label ?? step.kind;
      const isNumbered = step.kind === "bates" && firstNumber !== null;
      // A copy, because the step belongs to the action and serves the next file with another
      // start.
      const options = isNumbered ? { ...step.options, start: firstNumber } : step.options;
      const result = await inStep(steps, label, () =>
        runStep({ ...step, options }, bytes, {
          logo: this.options.logo,
          ocr: this.#ocr,
          unstamped,
          isCancelled: () => this.#isStopped(),
          onPage: (page, pages) => this.options.onProgress?.({ ...progress, page, pages }),
        }),
      );
      bytes = result.bytes;
      // With a header step before OCR, the OCR step gets the stamped file as its bytes and the one
      // without the header as `unstamped`.
      if (!STAMPING.has(step.kind)) unstamped = bytes;
      steps.push({ step: label, status: result.status, note: result.note });
    }
    // Compares identity, not content: a file that no step has replaced goes out as it came in.
    if (bytes === before) return bytes;
    const { withTrueClaims } = await import("@quorvel/editing/pages/standards/keptClaims");
    return withTrueClaims(bytes, stillKeepsClaims);
  }

  #save(name: string, bytes: Uint8Array, steps: StepRecord[]): Promise<string> {
    return inStep(steps, "Save", () => this.options.save!(name, bytes), "The file could not be saved");
  }
}

/** Work whose failure is told among the steps of its file. */
async function inStep<Result>(
  steps: StepRecord[],
  step: string,
  work: () => Promise<Result>,
  unknown = "It failed",
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    // Only failures are noted here; callers add the entry for success. The error goes on to
    // file(), which sets the status from it.
    if (error instanceof Cancelled) steps.push({ step, status: "skipped", note: error.message });
    else steps.push({ step, status: "failed", note: (error as Error | null)?.message || unknown });
    throw error;
  }
}
