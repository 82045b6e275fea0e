/**
 * Loads the sample drawing once and gives each caller a copy, or just a PDF header line if the
 * fetch fails.
 */
const SAMPLE_PLAN = "samples/sample-plan.pdf";
let samplePlanBytes: Promise<Uint8Array> | null = null;

/** The drawing that test services hand out. */
export async function samplePlan(): Promise<Uint8Array> {
  // Storing the promise rather than the bytes lets callers that overlap share one fetch.
  samplePlanBytes ??= fetchSamplePlan();
  return (await samplePlanBytes).slice();
}

async function fetchSamplePlan(): Promise<Uint8Array> {
  const answer = await fetch(SAMPLE_PLAN).catch(() => null);
  const bytes = answer?.ok ? await answer.arrayBuffer().catch(() => null) : null;
  return bytes ? new Uint8Array(bytes) : new TextEncoder().encode("%PDF-1.4\n");
}
