import { appStore, type FormFieldRow, showToast } from "@app/state/app-store";
import { type DrawingForm, type FormActionPolicy, formHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { installFieldCalculators } from "../../checks-and-waits/fieldCalculators";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { FieldLooks } from "./fieldLooks";

/** The bit of a field's flags that says that it must be filled in. */
const REQUIRED = 2;

/** What a drawing's form may not do by itself. */
const formActionPolicy: FormActionPolicy = {
  submitForm: () => refuse("Sending forms is turned off."),
  launch: () => refuse("Opening files from a drawing is blocked."),
};

function refuse(text: string): false {
  showToast(text);
  return false;
}

/** Reads the form of the drawing in front. Without one, or without the forms, the file's own pictures are shown. */
export async function readForm(adapter: Adapter, open: OpenDrawing): Promise<void> {
  const { viewer } = adapter.state;
  const isInFront = () => adapter.state.doc === open;
  if (!viewer || !isInFront()) return;
  let isShown = false;
  try {
    const form = (await formHooks.read?.(open.backend, formActionPolicy)) ?? null;
    if (!isInFront()) return;
    const publish = (changed: DrawingForm) => {
      open.forms = changed;
      if (isInFront()) publishForm(changed);
    };
    if (form) installFieldCalculators(form);
    if (form) publish(form);
    if (form && formHooks.opened) {
      const { drawing, backend } = open;
      const detach = formHooks.opened({ drawing, viewer, backend, form, publish, kept: drawing.forms });
      if (detach) open.offs.push(detach);
      isShown = true;
    }
  } catch (error) {
    console.error("form fields could not be read:", error);
  }
  if (!isShown && isInFront()) open.offs.push(viewer.addLayer(new FieldLooks(open.backend)));
}

export function publishForm(form: DrawingForm | null): void {
  appStore.set({ formFields: form ? formFieldRows(form) : [] });
}

export function formFieldRows(form: DrawingForm): FormFieldRow[] {
  return form.fields.map(({ name, type, value, flags, widgets }) => ({
    name,
    type,
    value: form.displayValue(name) ?? valueText(value),
    page: widgets.length > 0 ? Math.min(...widgets.map(({ page }) => page)) + 1 : 1,
    required: (flags & REQUIRED) !== 0,
  }));
}

function valueText(value: unknown): string {
  return Array.isArray(value) ? value.join(", ") : String(value ?? "");
}
