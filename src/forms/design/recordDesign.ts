import { momentInFront } from "@app/commands/pages/in-place/shownPages";
import type { DrawingMoment } from "@app/drawings/undo-timeline/drawingMoment";
import { showChanged } from "@app/drawings/undo-timeline/showChanged";
import { clearTimeline, recordPageChange } from "@app/drawings/undo-timeline/timeline";
import type { DocumentStep, StepInPlace } from "@app/drawings/undo-timeline/undoTimeline";
import { noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurnOf } from "@app/state/drawing/turns";
import { engineFor, engineInFront, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { pdfFontFetcher } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { carryIdStampState } from "@quorvel/annotations/pdf/reading/idStampState";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import { type FormDesign, newFieldNames } from "@quorvel/forms/fields/model/formDesign";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";
import { renamedValues, typedValuesOf } from "@quorvel/forms/fields/typedValues";
import type { DesignedFile } from "@quorvel/forms/fields/writing/designFields";
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import { formsStore } from "../formsStore";
import { recheck } from "../signing-client/checking";
import { signaturesStore } from "../signing-client/signaturesState";

interface DesignStep {
  readonly what: string;
  readonly change: (design: FormDesign) => void;
  readonly model: FormModel;
  /** The places of the form with the change. */
  readonly widgets: readonly PageWidget[];
}

/** One change follows the other into the file, while people go on. */
const writing = new WorkQueue();
/** What the last change has read and written: the next one needn't read it again. */
let file: DesignedFile | null = null;

/** Shows a change of the form, as a step that can be undone, and writes it into the file behind that. */
export function recordDesign(drawing: Drawing, { what, change, model, widgets }: DesignStep): void {
  const inPlace = new ShownDesign(model, { undo: model.widgets, redo: widgets });
  const step = recordPageChange(drawing, { what, before: momentInFront(drawing), inPlace });
  model.redesign(widgets);
  noteChange(drawing);
  const written = writing.run(() => write(drawing, step, change));
  written.catch((error) => {
    file = null;
    reportEngineFailure(what, error);
    return showAsInFile(drawing);
  });
  // Whoever reads the file, undoes a step or leaves the drawing waits for it.
  engineInFront().trackBackgroundWork(
    written.catch(() => {}),
    "writing",
  );
}

/** Lets go of the file, once the form isn't designed any more. */
export function endDesign(): void {
  void writing.run(() => {
    file = null;
  });
}

class ShownDesign implements StepInPlace {
  constructor(
    private readonly model: FormModel,
    private readonly widgets: Readonly<Record<"undo" | "redo", readonly PageWidget[]>>,
  ) {}

  /** Where the form was read anew since, the drawing is opened again: what was typed only has to find its fields. */
  async show(drawing: Drawing, to: DrawingMoment, direction: "undo" | "redo"): Promise<DrawingMoment | null> {
    if (formsStore.get().model !== this.model || !to.bytes) {
      const { undo, redo } = this.widgets;
      const names = direction === "undo" ? newFieldNames(redo, undo) : newFieldNames(undo, redo);
      if (drawing.forms) drawing.forms = renamedValues(typedValuesOf(drawing.forms), names);
      return null;
    }
    const left = momentInFront(drawing);
    engineFor(drawing).setDocumentBytes(to.bytes);
    this.model.redesign(this.widgets[direction]);
    noteFileChange(drawing);
    return left;
  }
}

async function write(drawing: Drawing, step: DocumentStep, change: DesignStep["change"]): Promise<void> {
  const [{ DesignedFile }, { stampAnnotationIds }] = await Promise.all([
    import("@quorvel/forms/fields/writing/designFields"),
    import("@quorvel/annotations/pdf/reading/idStamps"),
  ]);
  for (;;) {
    const { bytes: held, file: ranges } = drawing;
    const before = held ?? (await engineFor(drawing).readDocumentBytes());
    if (!before) throw new Error("the drawing can't be read");
    // A deleted field must not part the annotations behind it from their markups.
    const stamped = (await stampAnnotationIds(before)) ?? before;
    if (file?.bytes !== stamped) file = await DesignedFile.open(stamped, pdfFontFetcher());
    const bytes = await file.change(change);
    if (drawing.bytes !== held || drawing.file !== ranges) continue; // it has other pages by now
    carryIdStampState(stamped, bytes);
    step.before = { ...step.before, bytes: held, file: ranges };
    if (frontDrawing() === drawing) engineFor(drawing).setDocumentBytes(bytes);
    else Object.assign(drawing, { bytes, file: null });
    noteFileChange(drawing);
    return;
  }
}

/** What was designed after signing counts as a change, until it is taken back. */
function noteFileChange(drawing: Drawing): void {
  noteChange(drawing);
  if (frontDrawing() === drawing && signaturesStore.get().signatures.length > 0) recheck();
}

/** The sheet must not show fields that the file doesn't have. */
async function showAsInFile(drawing: Drawing): Promise<void> {
  await inTurnOf(drawing, async (turn) => {
    await engineInFront().settleBackgroundWork();
    if (frontDrawing() !== drawing) return;
    try {
      await showChanged(drawing, { to: momentInFront(drawing), endsFailure: true }, turn);
    } finally {
      clearTimeline(drawing);
    }
  }).catch((error) => reportEngineFailure("Reading the form", error));
}
