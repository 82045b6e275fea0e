import "./fields.css";
import { installFieldCalculators } from "@app/adapter/form-fields/fieldCalculators";
import { redoCommand, undoCommand } from "@app/commands/markup-and-view/undo";
import { keeperOf } from "@app/drawings/save-state/draftKeeper";
import { latestStep, recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import { offerUndo } from "@app/drawings/undo-timeline/undoing";
import type { DocumentStep } from "@app/drawings/undo-timeline/undoTimeline";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { noteUndoable } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { formHooks, type OpenedForm } from "@app/state/engine-access/hooks/adapterHooks";
import { pdfFontFetcher } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import { FormsLayer } from "@quorvel/forms/fields/layer/formsLayer";
import {
  chosenOf,
  type FieldValue,
  type FormField,
  isPressed,
  isSameValue,
} from "@quorvel/forms/fields/model/formField";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";
import { renamedValues, type TypedValues, typedValuesOf } from "@quorvel/forms/fields/typedValues";
import { losesOtherForm } from "@quorvel/forms/fields/writing/otherForm";
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import { showOrHideFields } from "./design/designCommands";
import { designStore, selectFields } from "./design/designStore";
import { isSigned, pressSignatureField } from "./filling/fillTools";
import { formsStore } from "./formsStore";
import { pressButton } from "./pressButton";
import { fieldLock, fieldSignature } from "./signatures-panel/signatureLabels";
import { signaturesStore } from "./signing-client/signaturesState";

/** Reaching a field brings this much of the page around it into view, in page units. */
const AROUND = 60;

/** Others draw over the fields. */
const FILLING_TOOLS: readonly ToolKind[] = ["select", "pan"];

/** The form that is on the screen. */
interface ShownForm extends OpenedForm {
  readonly layer: FormsLayer;
  /** The drawing's bytes that it was read from, with the values of the fields there. */
  readonly inFile: { readonly bytes: Drawing["bytes"]; readonly values: ReadonlyMap<string, FieldValue> };
  /** While typed values are put back, they are no news. */
  isRestoring: boolean;
}

let shown: ShownForm | null = null;
/** Drawings whose totals were right when their form was last shown. */
const fitting = new WeakSet<Drawing>();
/** What the last save wrote: the next one may build on the same bytes. */
let written: { readonly from: Uint8Array; readonly typed: TypedValues; readonly bytes: Uint8Array } | null = null;

/** Lets people fill in the forms of drawings. Gives the function that ends it. */
export function installForms(openWebLink: (address: string) => void): () => void {
  Object.assign(formHooks, {
    opened: (opened: OpenedForm) => showForm(opened, openWebLink),
    finishNeeded: () => typedValuesOf(frontDrawing()?.forms).size > 0 || mayHaveOldLooks(),
    isInFile(drawing: Drawing, name: string, value: FieldValue) {
      if (shown?.drawing !== drawing || drawing.bytes === null) return false;
      const { form, inFile } = shown;
      const field = form.field(name);
      return (
        field !== null && drawing.bytes === inFile.bytes && isSameValue(field, value, inFile.values.get(name) ?? null)
      );
    },
    beforeSave: withTypedValues,
    restored: (drawing: Drawing, { undoable }: { readonly undoable: boolean }) => {
      if (shown?.drawing !== drawing) return null;
      const before = shown.form.fields;
      const left = leaveLocked(shown);
      restore(shown);
      shown.form.calculate(); // the totals that came along may know other fields than there are now
      if (undoable) recordFilling("Fill in the form", before);
      return left > 0 ? lockedText(left) : null;
    },
  });
  return () => {
    for (const hook of ["opened", "finishNeeded", "isInFile", "beforeSave", "restored"] as const)
      delete formHooks[hook];
  };
}

function showForm(opened: OpenedForm, openWebLink: (address: string) => void): () => void {
  const { drawing, viewer, backend, form } = opened;
  const onPress = (widget: PageWidget) => {
    if (form.field(widget.fieldName)?.type === "signature") void pressSignatureField(widget);
    else pressButton(widget, { form, resetFields: resetForm, openWebLink, showOrHideFields: showOrHide });
  };
  const isReadOnly = isFillingLocked(drawing);
  const signatureOf = (field: string) => fieldSignature(field, signaturesStore.get());
  form.lockOf = (field) => (isReadOnly ? FILLING_LOCKED : fieldLock(field, signaturesStore.get().signatures));
  // Before the layer hears of it, which asks which fields can appear.
  const stopDesign = form.events.on("designed", (names) => followDesign(now, names));
  const layer = new FormsLayer(backend, form, {
    ...{ isReadOnly, onPress, onReach: reachWidget, isCovered: isSigned, signatureOf },
    onFault: (text) => showToast(text),
    onHistory(step) {
      if (step === "redo") return redoCommand();
      if (isFillingTakenBack(form)) undoCommand(); // nobody would see anything of that step
      undoCommand();
    },
  });
  const inFile = { bytes: drawing.bytes, values: new Map(form.fields.map(({ name, value }) => [name, value])) };
  const now: ShownForm = { ...opened, layer, inFile, isRestoring: false };
  shown = now;
  restore(now);
  const stopListening = form.events.on("field-changed", (name) => noteTyped(now, name));
  const stopSteps = form.events.on("filled-in", ({ name, before }) => noteFilledIn(form, name, before));
  const removeLayer = viewer.addLayer(layer);
  const followTool = () => layer.setIdle(!FILLING_TOOLS.includes(appStore.get().tool));
  const stopTool = appStore.subscribe(followTool);
  const stopSignatures = signaturesStore.subscribe(() => layer.refresh());
  followTool();
  const stopPages = followPages(drawing, now);
  formsStore.set({ model: form, version: 0, current: null });
  // Pages have come or gone since, with fields that are added up on another one, also since a draft was kept.
  const didFit = fitting.has(drawing) || typedValuesOf(drawing.forms).size > 0;
  if (didFit && !isReadOnly && form.oldTotals.length > 0) {
    form.calculateTotals();
    keeperOf(drawing).stepped(); // an undo may have brought them back
  }
  return () => {
    if (form.oldTotals.length === 0) fitting.add(drawing);
    else fitting.delete(drawing);
    stopListening();
    stopSteps();
    stopDesign();
    stopPages();
    stopTool();
    stopSignatures();
    removeLayer();
    layer.destroy();
    if (shown !== now) return;
    shown = null;
    written = null;
    formsStore.set({ model: null, current: null });
  };
}

/** Signatures vouch for which fields are seen. */
function showOrHide(hidden: ReadonlyMap<string, boolean>): void {
  const bytes = frontDrawing()?.bytes;
  if (bytes && looksSigned(bytes))
    showToast("This drawing is signed, so its fields can't be shown or hidden any more.");
  else void showOrHideFields(hidden);
}

/** What was typed goes along with its fields, and totals with the fields that they add up. */
function followDesign(now: ShownForm, names: ReadonlyMap<string, string>): void {
  const { drawing, form } = now;
  if (drawing.forms) drawing.forms = renamedValues(typedValuesOf(drawing.forms), names);
  installFieldCalculators(form);
  restore(now); // a deleted field may be there again
}

function restore(now: ShownForm): void {
  now.isRestoring = true;
  now.form.restore(Array.from(typedValuesOf(now.drawing.forms), ([name, { value }]) => [name, value]));
  now.isRestoring = false;
  publish(now);
}

/** Locked fields hold on to what they have, whatever a draft or a loaded file says. Gives how many would have changed. */
function leaveLocked({ drawing, form }: ShownForm): number {
  const typed = new Map(typedValuesOf(drawing.forms));
  let count = 0;
  for (const [name, filled] of typed) {
    const field = form.field(name);
    if (!field || !form.lockOf(name) || isSameValue(field, field.value, filled.value)) continue;
    count++;
    if (isSameValue(field, field.value, field.stored)) typed.delete(name);
    else typed.set(name, { ...filled, value: field.value, display: form.displayValue(name) ?? "" });
  }
  drawing.forms = typed;
  return count;
}

/** Every letter stands on the drawing at once, which outlives the form that is shown. */
function noteTyped(now: ShownForm, name: string): void {
  if (now.isRestoring) return;
  const { drawing, form } = now;
  const value = form.field(name)?.value ?? null;
  const typed = typedValuesOf(drawing.forms);
  if (typed.size === 0) warnOfForm(now);
  const isHidden = form.hiddenNow(name);
  const filled = { value, display: form.displayValue(name) ?? "", ...(isHidden !== null && { isHidden }) };
  drawing.forms = new Map([...typed, [name, filled]]);
  noteUndoable(drawing);
  publish(now);
}

/** The latest step of the timeline, while the person is still in the field whose letters it takes back. */
let filling: Filling | null = null;

interface Filling {
  readonly name: string;
  readonly before: FieldValue;
  step: DocumentStep | null;
  value: FieldValue;
  /** With what the browser has taken back since, letter by letter: a redo of the step brings that. */
  typed: FieldValue;
  isBrowserUndoing: boolean;
}

/** All that is typed into a field until it is left can be taken back in one step. */
function noteFilledIn(form: FormModel, name: string, before: FieldValue): void {
  const value = form.field(name)?.value ?? null;
  if (filling?.name === name && filling.step === latestStep()) {
    filling.value = value;
    if (!filling.isBrowserUndoing) filling.typed = value;
    return;
  }
  const filled: Filling = { name, before, value, typed: value, step: null, isBrowserUndoing: false };
  const former = new Map([[name, before]]);
  const newer = () => {
    const field = form.field(name);
    const isTakenBack = field !== null && isSameValue(field, before, filled.value);
    return new Map([[name, isTakenBack ? filled.typed : filled.value]]);
  };
  const undo = () => exchangeValues(newer(), former);
  recordCustomSteps([{ what: "Fill in the form", undo, redo: () => exchangeValues(former, newer()) }]);
  filled.step = latestStep();
  filling = filled;
  const entry = document.activeElement;
  const noteUndo = (event: Event) => {
    filled.isBrowserUndoing = (event as InputEvent).inputType === "historyUndo";
  };
  const left = () => {
    entry?.removeEventListener("beforeinput", noteUndo);
    if (filling === filled) filling = null;
  };
  entry?.addEventListener("beforeinput", noteUndo);
  entry?.addEventListener("focusout", left, { once: true });
}

/** The browser has taken back the letters of the latest step, one by one. */
function isFillingTakenBack(form: FormModel): boolean {
  const field = filling && filling.step === latestStep() ? form.field(filling.name) : null;
  return field !== null && isSameValue(field, filling!.before, field.value);
}

function warnOfForm({ form, drawing }: ShownForm): void {
  if (form.uncalculated.length > 0) {
    showToast("This form works out some fields by scripts, which are not run. Fill in its totals yourself.");
  } else if (drawing.bytes && losesOtherForm(drawing.bytes)) {
    showToast("Saving leaves out the form's XFA version: it would show old values.");
  }
}

let publishing = false;

/** Once for all that a keystroke changes. */
function publish(now: ShownForm): void {
  if (publishing) return;
  publishing = true;
  queueMicrotask(() => {
    publishing = false;
    if (shown !== now) return;
    now.publish();
    formsStore.set(({ version }) => ({ version: version + 1 }));
  });
}

/** Fields go along with their pages, and come back with them as they were designed. */
function followPages(drawing: Drawing, now: ShownForm): () => void {
  let { pageIds } = drawing;
  const aside = new Map<string, readonly PageWidget[]>();
  return appStore.subscribe(() => {
    if (drawing.pageIds === pageIds) return;
    const before = pageIds;
    pageIds = drawing.pageIds;
    const { form } = now;
    const places = new Map(pageIds.map((id, place) => [id, place]));
    for (const [page, id] of before.entries()) {
      if (!places.has(id))
        aside.set(
          id,
          form.widgets.filter((widget) => widget.page === page),
        );
    }
    form.movePages((page) => places.get(before[page]) ?? null);
    for (const [id, widgets] of aside) {
      const page = places.get(id);
      if (page === undefined) continue;
      aside.delete(id);
      form.putBack(widgets.map((widget) => ({ ...widget, page })));
    }
    publish(now);
  });
}

/** Another program may have filled in the form, and left it the pictures of former answers. */
function mayHaveOldLooks(): boolean {
  if (!shown || shown.drawing !== frontDrawing() || !shown.drawing.bytes) return false;
  return shown.form.fields.some((field) => !isPressed(field) && chosenOf(field).length > 0);
}

async function withTypedValues(bytes: Uint8Array): Promise<Uint8Array> {
  const typed = typedValuesOf(frontDrawing()?.forms);
  if (written?.from === bytes && written.typed === typed) return written.bytes;
  const { fillFields } = await import("@quorvel/forms/fields/writing/fillFields");
  const held = mayHaveOldLooks() ? shown?.form.answers : undefined;
  const filled = await fillFields(bytes, typed, { loadFont: pdfFontFetcher(), held });
  written = { from: bytes, typed, bytes: filled.bytes };
  // What was typed into a field of a page that is gone went with it.
  const lost = filled.missing.filter((name) => shown?.form.field(name)?.widgets.length);
  if (lost.length > 0) showToast(`The file has no place for what was typed into ${lost.join(", ")}.`, "error");
  return filled.bytes;
}

/** Shows a field and puts the cursor into it, or chooses it while the form is designed. */
export function reachField(name: string): void {
  if (designStore.get().isEditing) selectFields([name]);
  const widget = shown?.form.field(name)?.widgets[0];
  if (widget) reachWidget(widget);
}

function reachWidget(widget: PageWidget): void {
  if (!shown) return;
  const { viewer, layer } = shown;
  const { page, rect, fieldName } = widget;
  formsStore.set({ current: fieldName });
  const { x1, y1, x2, y2 } = rect;
  if (!isInView(widget)) {
    viewer.scrollToRect(page, { x1: x1 - AROUND, y1: y1 - AROUND, x2: x2 + AROUND, y2: y2 + AROUND });
  }
  if (!designStore.get().isEditing) layer.focus(widget);
}

function isInView({ id }: PageWidget): boolean {
  if (!shown) return false;
  const { element } = shown.viewer;
  const box = element.querySelector(`[data-widget-id="${CSS.escape(id)}"]`)?.getBoundingClientRect();
  const view = element.getBoundingClientRect();
  return (
    box !== undefined &&
    box.top >= view.top &&
    box.bottom <= view.bottom &&
    box.left >= view.left &&
    box.right <= view.right
  );
}

/** Empties the form, or puts back what it starts with; the person can take that back. */
export function resetForm(names?: readonly string[]): void {
  if (!shown || refusesFilling(shown.drawing)) return;
  const before = shown.form.fields;
  const locked = shown.form.reset(names);
  const cleared = recordFilling("Clear the form", before);
  const left = locked.length > 0 ? lockedText(locked.length) : "";
  if (cleared > 0) offerUndo(`${cleared === 1 ? "1 field was" : `${cleared} fields were`} cleared. ${left}`.trim());
  else if (left) showToast(left);
}

const lockedText = (count: number) =>
  count === 1 ? "1 field is locked and stays as it is." : `${count} fields are locked and stay as they are.`;

/** Works out the totals that another program has left as they were. No step of its own: undo would work them out again. */
export function updateTotals(): void {
  if (!shown || refusesFilling(shown.drawing)) return;
  const { form } = shown;
  form.calculateTotals();
  const [lock] = form.oldTotals.flatMap((name) => form.lockOf(name) ?? []);
  if (lock) showToast(lock);
}

const FILLING_LOCKED = "This drawing's password does not allow filling in its form.";

function isFillingLocked({ lock }: Drawing): boolean {
  return lock?.allows("fill-forms") === false;
}

/** The person is told. */
function refusesFilling(drawing: Drawing): boolean {
  const isLocked = isFillingLocked(drawing);
  if (isLocked) showToast(FILLING_LOCKED, "error");
  return isLocked;
}

/** Makes one step of all that has changed in the form since. Gives how many fields did. */
function recordFilling(what: string, before: readonly FormField[]): number {
  const valueNow = (name: string) => shown?.form.field(name)?.value ?? null;
  const changed = before.filter((field) => !isSameValue(field, field.value, valueNow(field.name)));
  if (changed.length === 0) return 0;
  const former = new Map(changed.map(({ name, value }) => [name, value]));
  const newer = new Map(changed.map(({ name }) => [name, valueNow(name)]));
  const undo = () => exchangeValues(newer, former);
  recordCustomSteps([{ what, undo, redo: () => exchangeValues(former, newer) }]);
  return changed.length;
}

/** What was filled in since stays. */
function exchangeValues(from: ReadonlyMap<string, FieldValue>, to: ReadonlyMap<string, FieldValue>): void {
  if (!shown) throw new Error("the form is still being read");
  const { form } = shown;
  const isLeft = ([name]: readonly [string, FieldValue]) => {
    const field = form.field(name);
    return field !== null && isSameValue(field, field.value, from.get(name) ?? null);
  };
  form.restore([...to].filter(isLeft));
  form.calculate();
}
