import { allMarkupsHidden } from "@app/drawings/exporting/hiddenMarkups";
import { countText } from "@app/model/wording";
import { endOffer, showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { isInkOnly, type PdfXPart } from "@quorvel/editing/pages/standards/pdfXStandards";
import { changeDrawing } from "../../pages/command-frame/changeDrawing";
import { actionLists } from "../action-lists/actionLists";
import type { BatchStep, StepKind } from "../steps/stepTools";
import type { BatchProgress } from "./runBatch";

/** The next save writes the whole file anew after these: what they took away or settled must not stay in it. */
const AFRESH: ReadonlySet<StepKind> = new Set(["sanitise", "pdfa", "pdfx"]);

/**
 * Runs a custom tool on a drawing, the one that was in front when the person asked, as one step that can be undone. False
 * when it didn't, which the person is told.
 */
export async function runActionOnOpenDrawing(id: string, of: Drawing | null = frontDrawing()): Promise<boolean> {
  const action = actionLists().find((candidate) => candidate.id === id);
  if (!action) return false;
  if (action.steps.length === 0) {
    showToast(`${action.name} has no steps`, "error");
    return false;
  }
  const steps = action.steps.map(asSeen);
  const takes = (kind: StepKind, option: string) =>
    steps.some((step) => step.kind === kind && step.options[option] !== false);
  let isCancelled = false;
  const cancel = {
    label: "Cancel",
    lasts: true,
    run() {
      isCancelled = true;
      showToast(`Cancelling ${action.name}...`);
    },
  } as const;
  const onProgress = ({ step, page, pages }: BatchProgress) => {
    if (isCancelled) return;
    const where = pages ? `, page ${page} of ${pages}` : "";
    showToast(`${action.name}: step ${step} of ${steps.length}${where}...`, "info", cancel);
  };
  const done = await changeDrawing(
    action.name,
    async (before) => {
      const [{ runBatch }, { remainingMarkups }] = await Promise.all([
        import("./runBatch"),
        import("../commands/remainingMarkups"),
      ]);
      const file = { name: "Open drawing.pdf", size: before.length, load: async () => before };
      const [record] = await runBatch({ steps }, [file], { onProgress, isCancelled: () => isCancelled });
      if (record.status === "cancelled") return { bytes: before, result: null };
      if (!record.output) {
        const failed = record.steps.find(({ status }) => status === "failed");
        throw new Error(failed ? `${failed.step}: ${failed.note}` : "The tool did not finish");
      }
      const isSanitised = steps.some(({ kind }) => kind === "sanitise");
      const takesMarkups = takes("flatten", "markups") || isSanitised;
      // Standards want hidden annotations out of the file. Here they only stay out of sight.
      const hidden = isSanitised ? undefined : engineInFront().hiddenMarkupIds(false);
      const takesAll = takes("sanitise", "markups");
      return {
        bytes: record.output,
        result: record.steps.filter(({ status }) => status === "done").length,
        ...(takesMarkups && { xfdf: await remainingMarkups(before, record.output, takesAll, hidden) }),
      };
    },
    {
      async read() {
        const { withMarkupIds } = await import("../commands/remainingMarkups");
        return withMarkupIds(await engineInFront().savePlainPdf({ hidesUnseen: true }));
      },
      of,
      startsAfresh: steps.some(({ kind, options }) => AFRESH.has(kind) || options.allowSigned === true),
      flattensLayers: steps.some(({ kind, options }) => kind === "pdfx" && isInkOnly(options.part as PdfXPart)),
    },
  );
  endOffer(cancel);
  if (done === null) {
    if (isCancelled) showToast(`${action.name} was cancelled. The drawing is as it was.`);
    return false;
  }
  showToast(`${action.name}: ${done} of ${countText(steps.length, "step")} done`);
  return true;
}

/** What nobody sees isn't drawn into the pages. */
function asSeen(step: BatchStep): BatchStep {
  const isHidden = step.kind === "flatten" && allMarkupsHidden();
  return isHidden ? { ...step, options: { ...step.options, markups: false } } : step;
}
