import { allMarkupsHidden } from "@app/drawings/exporting/hiddenMarkups";
import { withShownLayers } from "@app/drawings/exporting/pdfCopies";
import { countText } from "@app/model/wording";
import type { ToastAction } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { endOffer, showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { aboutDrawing, frontDrawing, onOtherDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { isInkOnly, type PdfXPart } from "@quorvel/editing/pages/standards/pdfXStandards";
import { changeDrawing } from "../../pages/command-frame/changeDrawing";
import { actionLists } from "../action-lists/actionLists";
import type { BatchStep, StepKind } from "../steps/stepTools";
import type { BatchProgress } from "./runBatch";

/**
 * They make a file for others, who see the layers that the person sees. The next save writes it whole: what they took away or
 * settled must not stay in it.
 */
const FOR_OTHERS: ReadonlySet<StepKind> = new Set(["sanitise", "pdfa", "pdfx"]);

/**
 * Runs a custom tool on a drawing, the one that was in front when the person asked, as one step that can be undone. They can
 * go on to others meanwhile. False when it didn't, which the person is told.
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
  const isSanitised = steps.some(({ kind }) => kind === "sanitise");
  const isForOthers = steps.some(({ kind }) => FOR_OTHERS.has(kind));
  const tell = (news: string, cancel?: ToastAction) => showToast(aboutDrawing(of, news), "info", cancel);
  /** Standards want hidden annotations out of the file. Here they only stay out of sight. */
  let hidden: ReadonlySet<string> | undefined;
  let isCancelled = false;
  const cancel = {
    label: "Cancel",
    lasts: true,
    run() {
      isCancelled = true;
      tell(`Cancelling ${action.name}...`);
    },
  } as const;
  let latest: BatchProgress | null = null;
  const tellProgress = () => {
    if (isCancelled || !latest) return;
    const { step, page, pages } = latest;
    const where = pages ? `, page ${page} of ${pages}` : "";
    tell(`${action.name}: step ${step} of ${steps.length}${where}...`, cancel);
  };
  const onProgress = (progress: BatchProgress) => {
    latest = progress;
    tellProgress();
  };
  const stopTelling = [
    onOtherDrawing(tellProgress),
    appStore.subscribe(() => !appStore.get().toast && tellProgress()), // other messages take its place only for their time
  ];
  const done = await changeDrawing(
    action.name,
    async (before) => {
      const [{ runBatch }, { takenMarkups }] = await Promise.all([
        import("./runBatch"),
        import("../commands/takenMarkups"),
      ]);
      const file = { name: "Open drawing.pdf", size: before.length, load: async () => before };
      const [record] = await runBatch({ steps }, [file], { onProgress, isCancelled: () => isCancelled });
      if (record.status === "cancelled") return { bytes: before, result: null };
      if (!record.output) {
        const failed = record.steps.find(({ status }) => status === "failed");
        throw new Error(failed ? `${failed.step}: ${failed.note}` : "The tool did not finish");
      }
      const takesMarkups = takes("flatten", "markups") || isSanitised;
      const takesAll = takes("sanitise", "markups");
      return {
        bytes: record.output,
        result: record.steps,
        ...(takesMarkups && { takes: await takenMarkups(before, record.output, takesAll, hidden), takesAll }),
      };
    },
    {
      async read() {
        const { withMarkupIds } = await import("../commands/takenMarkups");
        if (!isSanitised) hidden = engineInFront().hiddenMarkupIds(false);
        const bytes = await engineInFront().savePlainPdf({ hidesUnseen: true });
        return withMarkupIds(isForOthers ? await withShownLayers(bytes) : bytes);
      },
      of,
      startsAfresh: isForOthers || steps.some(({ options }) => options.allowSigned === true),
      flattensFields: takes("flatten", "fields"),
      flattensLayers: steps.some(({ kind, options }) => kind === "pdfx" && isInkOnly(options.part as PdfXPart)),
    },
  );
  for (const stop of stopTelling) stop();
  endOffer(cancel);
  if (done === null) {
    if (isCancelled) tell(`${action.name} was cancelled. The drawing is as it was.`);
    return false;
  }
  const left = done.filter(({ status }) => status !== "done");
  const why = left.map(({ step, note }) => `. ${step}: ${note}`).join("");
  tell(`${action.name}: ${done.length - left.length} of ${countText(steps.length, "step")} done${why}`);
  return true;
}

/** What nobody sees isn't drawn into the pages. */
function asSeen(step: BatchStep): BatchStep {
  const isHidden = step.kind === "flatten" && allMarkupsHidden();
  return isHidden ? { ...step, options: { ...step.options, markups: false } } : step;
}
