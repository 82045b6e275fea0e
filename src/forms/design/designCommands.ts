import { signedOriginal } from "@app/adapter/documents/saving/signedOriginals";
import { inStepOrder } from "@app/commands/markup-and-view/undo";
import { bytesForEdit } from "@app/commands/pages/command-frame/drawingBytes";
import { op } from "@app/commands/pages/command-frame/op";
import { reopenWith } from "@app/commands/pages/command-frame/reopening";
import { askAnyway } from "@app/drawings/exporting/signatureWarning";
import { isDraftOffered } from "@app/drawings/save-state/saveWatch";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { engineInFront, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore, waitForPagePanel } from "@app/state/panel-stores/pagePanelStore";
import { pdfFontFetcher } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import type { PageGeometry, Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import {
  boxOfCopy,
  canDuplicate,
  DesignedWidgets,
  type DrawnKind,
  type FieldChange,
  type FieldCopy,
  type FormDesign,
  freeFieldName,
  KIND_NAMES,
  newFieldName,
} from "@quorvel/forms/fields/model/formDesign";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";
import { typedValuesOf } from "@quorvel/forms/fields/typedValues";
import { digitalSignatures } from "../filling/fillTools";
import { formsStore } from "../formsStore";
import { designStore, selectFields } from "./designStore";
import { recordDesign } from "./recordDesign";

/** The form that a change is made for. */
interface Designed {
  readonly model: FormModel;
  readonly names: ReadonlySet<string>;
  /** What was typed into a deleted field may come back with it, so no other field may get its name. */
  readonly former: ReadonlySet<string>;
}

interface Plan {
  readonly change: (design: FormDesign) => void;
  /** The fields that are chosen from then on; without any the choice stays. */
  readonly selects?: readonly string[];
}

/** What a change does to the signatures of a drawing. */
interface Effects {
  /** Fields that may hold some. */
  readonly deleted?: readonly string[];
  /** It adds a place to sign, which only a certification without any changes forbids. */
  readonly isForSigning?: boolean;
}

/**
 * Changes the fields that stand on the sheet: at once, unless the drawing's pages are changing, and as a step that can be
 * undone. The file follows. `plan` throws a sentence where there is no way.
 */
async function design(
  what: string,
  plan: (form: Designed) => Plan | null,
  drawing: Drawing | null = frontDrawing(),
  { deleted = [], isForSigning = false }: Effects = {},
): Promise<void> {
  try {
    if (!drawing) throw new Error("no drawing is open");
    if (drawing.lock?.allows("modify") === false) {
      throw new Error("This drawing's password does not allow changing its form.");
    }
    const breaksNone = signedOriginal(drawing) === null || (isForSigning && (await allowSigning()));
    if (!breaksNone && !(await agreesToChange(drawing, deleted))) return;
    await inStepOrder(() => carryOut(drawing, what, plan));
  } catch (error) {
    reportEngineFailure(what, error);
  }
}

async function carryOut(drawing: Drawing, what: string, plan: (form: Designed) => Plan | null): Promise<void> {
  if (pagePanelStore.get().busy) await waitForPagePanel();
  assertInFront(drawing);
  const { model } = formsStore.get();
  if (!model) throw new Error("the form is still being read");
  if (isDraftOffered(drawing)) throw new Error("first restore or discard the unsaved changes that were found");
  const names = new Set(model.fields.map(({ name }) => name));
  const planned = plan({ model, names, former: new Set(typedValuesOf(drawing.forms).keys()) });
  if (!planned) return;
  const designed = new DesignedWidgets(model.widgets, pageAt);
  planned.change(designed);
  recordDesign(drawing, { what, change: planned.change, model, widgets: designed.widgets });
  if (planned.selects) selectFields(planned.selects);
}

async function allowSigning(): Promise<boolean> {
  return (await digitalSignatures()).every(({ docMdp }) => docMdp !== 1);
}

/** By signed drawings what the person said, who is asked only once, and again where a signature goes with its field. */
const agreed = new WeakMap<Drawing, Promise<boolean>>();

async function agreesToChange(drawing: Drawing, deleted: readonly string[]): Promise<boolean> {
  const before = agreed.get(drawing);
  const answer = before && deleted.length === 0 ? before : askToChange(before, deleted);
  agreed.set(drawing, answer);
  if (!(await answer)) agreed.delete(drawing);
  return answer;
}

async function askToChange(before: Promise<boolean> | undefined, deleted: readonly string[]): Promise<boolean> {
  const signatures = await digitalSignatures();
  if (signatures.length === 0) return true; // the file's maker gave it usage rights, which no person signs
  const gone = signatures.flatMap(({ field }) => (deleted.includes(field) ? `"${field}"` : []));
  if (gone.length > 0) return askAnyway("Change", `What was signed in ${gone.join(", ")} is deleted, too.`);
  return before ?? askAnyway("Change", "This drawing is signed. Its signatures will show that its form was changed.");
}

function pageAt(page: PageIndex): Pick<PageGeometry, "rotation" | "userUnit"> {
  return engineInFront().engineHandles()?.backend.geometry(page) ?? { rotation: 0, userUnit: 1 };
}

export function addField(kind: DrawnKind, page: PageIndex, rect: Rect): Promise<void> {
  const turn = engineInFront().readerSpace(page + 1)?.turn;
  const plan = ({ model, names, former }: Designed): Plan => {
    const [chosen] = designStore.get().selected;
    const joinsGroup = kind === "radio" && model.field(chosen)?.type === "radio";
    const name = joinsGroup ? chosen : freeFieldName(KIND_NAMES[kind], new Set([...names, ...former]));
    return { change: (form) => form.add({ kind, name, page, rect, turn }), selects: [name] };
  };
  // Whoever signs next may need a place for that.
  return design("Add field", plan, frontDrawing(), { isForSigning: kind === "signature" });
}

export function removeFields(): Promise<void> {
  const names = designStore.get().selected;
  const plan = () => (names.length === 0 ? null : { change: (form: FormDesign) => form.remove(names), selects: [] });
  return design("Delete field", plan, frontDrawing(), { deleted: names });
}

export function duplicateFields(): Promise<void> {
  const chosen = designStore.get().selected;
  return design("Duplicate field", ({ model, names, former }) => {
    const taken = new Set([...names, ...former]);
    const copies = new Map<string, FieldCopy>();
    for (const name of chosen) {
      const [widget] = model.field(name)?.widgets ?? [];
      const sheet = widget && engineInFront().readerSpace(widget.page + 1);
      if (!sheet) continue;
      if (!canDuplicate(widget)) {
        showToast(`"${name}" was not duplicated: draw the radio buttons of another group.`);
        continue;
      }
      const copy = freeFieldName(name.replace(/^.*\./, "").replace(/ \d+$/, ""), taken);
      taken.add(copy);
      copies.set(name, { name: copy, rect: boxOfCopy(widget.rect, sheet) });
    }
    const selects = Array.from(copies.values(), ({ name }) => name);
    return copies.size === 0 ? null : { change: (form) => form.duplicate(copies), selects };
  });
}

/** The boxes of each field's places. */
export function placeFields(
  rects: ReadonlyMap<string, readonly (Rect | null)[]>,
  drawing = frontDrawing(),
): Promise<void> {
  const change = (form: FormDesign) => {
    for (const [name, boxes] of rects) form.place(name, boxes);
  };
  return design("Move field", () => (rects.size === 0 ? null : { change }), drawing);
}

export function changeField(name: string, change: FieldChange): Promise<void> {
  return design("Change field", ({ names, former }) => {
    if (change.name === undefined) return { change: (form) => form.change(name, change) };
    const newName = newFieldName(name, change.name, names, former);
    if (newName === name) return null;
    return { change: (form) => form.change(name, { ...change, name: newName }), selects: [newName] };
  });
}

/**
 * What a button of the form does: by the names of the fields, whether each is hidden from now on. The drawing is shown anew,
 * since only its file has pictures of what was hidden.
 */
export async function showOrHideFields(hidden: ReadonlyMap<string, boolean>): Promise<void> {
  const what = [...hidden.values()].includes(true) ? "Hide fields" : "Show fields";
  await op(what, async () => {
    const { designForm } = await import("@quorvel/forms/fields/writing/designFields");
    const change = (form: FormDesign) => {
      for (const [name, isHidden] of hidden) form.setHidden(name, isHidden);
    };
    await reopenWith(what, await designForm(await bytesForEdit(), change, pdfFontFetcher()));
  });
}
