/*
 * Runs one request on the bytes of a file, either a read or an edit of its pages, and sends the
 * outcome through a callback. An edit may first give annotations their ids, and the chosen
 * operation then works on those named bytes. Unchanged bytes are passed on as the same object,
 * which is how the reply can tell that no file needs to be sent back.
 */
import { idStampsFor } from "@quorvel/annotations/pdf/reading/idStampState";
import { stampAnnotationIds } from "@quorvel/annotations/pdf/reading/idStamps";
import { messageOf } from "@quorvel/core/messageOf";
import { readDocumentFacts } from "../../files/document-facts/documentFacts";
import { readMediaClips, readSoundClips } from "../../files/mediaClips";
import { applyPlan, type PlanReport } from "../../sequence/apply-plan/applyPlan";
import { cropFilePages, rotateFilePages } from "../../sequence/pageGeometry";
import { writeLabels } from "../../sequence/pageLabels";
import type { PageEditJob, PageEditsReply, PageEditsRequest, PageRead, PageReads } from "./pageEditsMessages";

export interface PageEditResult {
  /** The very bytes that came in when nothing was to be changed. */
  readonly bytes: Uint8Array;
  /** Whether no annotation waits for its id any more. */
  readonly clean: boolean;
  /** Of a plan: what became of names and bookmarks. */
  readonly links?: PlanReport;
}

export async function applyPageEditJob(bytes: Uint8Array, job: PageEditJob): Promise<PageEditResult> {
  // When naming is not asked for or yields nothing, this stays the very array that came in, which
  // the comparison in `handlePageEditsRequest` relies on.
  const named = (job.name && (await stampAnnotationIds(bytes))) || bytes;
  // Without naming, or when no stamps are known for these bytes, the answer is false: only a known
  // count of zero is clean.
  const clean = job.name === true && idStampsFor(named)?.size === 0;
  switch (job.kind) {
    case "name":
      return { bytes: named, clean };
    case "rotate":
      return { bytes: await rotateFilePages(named, job.pages, job.by), clean };
    case "crop":
      return { bytes: await cropFilePages(named, job.pages, job.crop), clean };
    case "labels":
      return { bytes: await writeLabels(named, job.ranges), clean };
    default: {
      const { plan, sources, options } = job;
      const { bytes: edited, links } = await applyPlan(named, plan, sources, options);
      // Pages from other files may bring annotations that were not named here, so any source makes
      // the result not clean.
      return { bytes: edited, clean: clean && !sources?.length, links };
    }
  }
}

/**
 * The mapped type makes the compiler ask for a reader for each name in `PageReads`.
 */
const READERS: { readonly [Read in PageRead]: (bytes: Uint8Array) => Promise<PageReads[Read]> } = {
  facts: readDocumentFacts,
  richMedia: readMediaClips,
  sounds: readSoundClips,
};

export function readPages<Read extends PageRead>(bytes: Uint8Array, read: Read): Promise<PageReads[Read]> {
  return READERS[read](bytes);
}

/** The facts of a new file, for a job that asks for them. The job has succeeded all the same when they can't be read. */
export async function factsAfter(job: PageEditJob, bytes: Uint8Array): Promise<PageReads["facts"] | null> {
  return job.kind === "plan" && job.facts ? readDocumentFacts(bytes).catch(() => null) : null;
}

/** Answers one request. Never fails. */
export async function handlePageEditsRequest(
  request: PageEditsRequest,
  bytes: Uint8Array,
  reply: (message: PageEditsReply) => void,
): Promise<void> {
  const { id } = request;
  // Worked out before the `try`, as the `catch` needs it to choose the kind of error.
  const isRead = "read" in request;
  try {
    if (isRead) {
      reply({ id, kind: "read", value: await readPages(bytes, request.read) });
      return;
    }
    const { bytes: edited, clean, links } = await applyPageEditJob(bytes, request.job);
    // Compares identity, not content. `same` spares sending a file that the caller already has.
    const file = edited === bytes ? ({ same: true } as const) : { bytes: edited, ...(links && { links }) };
    reply({ id, kind: "bytes", clean, ...file });
    // Sent after the file, which so doesn't wait for the facts to be read. Every successful job
    // gets this reply, with null when no facts were asked for.
    reply({ id, kind: "facts", facts: await factsAfter(request.job, edited) });
  } catch (error) {
    const message = messageOf(error);
    reply({ id, kind: isRead ? "read-error" : "error", error: message });
  }
}
