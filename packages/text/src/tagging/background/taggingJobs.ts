/*
 * Names the jobs that can be done on a file's tags, with the question and answer of each, and runs
 * them. A job starts from raw bytes, which are opened anew each time, so nothing is kept between
 * two jobs. Those that change the document answer with the bytes of the saved file, the others
 * with plain data that can be posted between threads.
 */
import type { Rect, Size } from "@quorvel/core/geometry/geometry";
import { makePageGeometry, makePageView, pageToViewMatrix, viewSize } from "@quorvel/core/geometry/page";
import { transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import { type AccessibilityRow, accessibilityCheck } from "../accessibilityCheck";
import { type AutoTagResult, autoTag, openTaggingHandle } from "../auto-tag/autoTag";
import type { BlockType } from "../auto-tag/tagBlock";
import { inspectDocument } from "../inspector/inspectDocument";
import type { InspectionResult } from "../inspector/inspectedObjects";
import { readStructureTree, retagElements, type TagChange } from "../structureTree";

/** A block of a tagged file, as people are shown it. */
export interface ShownBlock {
  readonly type: BlockType;
  readonly alt: string;
  readonly page: PageIndex;
  readonly text: string;
  /** On the page as it is shown, from its top left corner. */
  readonly box: Rect | null;
}

export interface ReadingOrder {
  readonly blocks: readonly ShownBlock[];
  /** Of each page as it is shown, in points. */
  readonly sizes: readonly Size[];
}

/** What can be done with the tags of a file: the questions, and what answers them. */
export interface TaggingJobs {
  inspect: { readonly ask: object; readonly answer: InspectionResult };
  check: { readonly ask: object; readonly answer: readonly AccessibilityRow[] };
  /** Null for a file without tags. */
  readOrder: { readonly ask: object; readonly answer: ReadingOrder | null };
  /** Without bytes nothing was to be changed. */
  autoTag: {
    readonly ask: { readonly title: string };
    readonly answer: AutoTagResult & { readonly bytes?: Uint8Array };
  };
  retag: { readonly ask: { readonly changes: readonly TagChange[] }; readonly answer: { readonly bytes: Uint8Array } };
}

export type TaggingJob = keyof TaggingJobs;

/**
 * Mapped over the job names, so a job added to TaggingJobs doesn't compile until it has a runner
 * with matching question and answer.
 */
type Runners = {
  readonly [Job in TaggingJob]: (
    document: Awaited<ReturnType<typeof openTaggingHandle>>,
    ask: TaggingJobs[Job]["ask"],
  ) => TaggingJobs[Job]["answer"] | Promise<TaggingJobs[Job]["answer"]>;
};

const RUNNERS: Runners = {
  inspect: (document) => inspectDocument(document),
  check: accessibilityCheck,
  readOrder(document) {
    const blocks = readStructureTree(document);
    if (!blocks) return null;
    // At zoom 1 the view has the size of the page in points, so boxes and sizes share one scale. A
    // block finds its view by page index, so the order of this list matters.
    const views = pageInfoOf(document).map(({ index, mediaBox, cropBox, rotation }) =>
      makePageView(makePageGeometry(index, mediaBox, { cropBox, rotation }), { zoom: 1 }),
    );
    const shown = blocks.map(({ type, alt = "", page, text, box }) => {
      // A block whose page has no view, or that has no box, still appears with its text, only
      // without a place.
      const view = views[page];
      return { type, alt, page, text, box: box && view ? transformRect(pageToViewMatrix(view), box) : null };
    });
    return { blocks: shown, sizes: views.map(viewSize) };
  },
  async autoTag(document, { title }) {
    const result = autoTag(document, { title });
    // A file that already has tags isn't saved again; the missing bytes tell the caller to keep
    // what it has.
    return result.alreadyTagged ? result : { ...result, bytes: await savePdf(document) };
  },
  async retag(document, { changes }) {
    // The change is made in the opened document itself, so saving has to come after it.
    retagElements(document, changes);
    return { bytes: await savePdf(document) };
  },
};

export async function runTaggingJob<Job extends TaggingJob>(
  bytes: Uint8Array,
  job: Job,
  ask: TaggingJobs[Job]["ask"],
): Promise<TaggingJobs[Job]["answer"]> {
  // The flag is true for just the two jobs that save the document afterwards. A failure to open or
  // to run rejects the promise and is left to the caller.
  return RUNNERS[job](await openTaggingHandle(bytes, job === "autoTag" || job === "retag"), ask);
}
