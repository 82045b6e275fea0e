/*
 * Reads the form of the drawing in front, hands it to the opened hook and lists its fields in the
 * app store. readForm waits for the model and then checks that its drawing is still in front, so a
 * slow form can't show up under another drawing. What it adds to the viewer is undone through
 * open.offs.
 */
import type { FormFieldRow } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { formHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { FileLooks } from "@quorvel/forms/fields/layer/fileLooks";
import { hasFlag } from "@quorvel/forms/fields/model/formField";
import { type FormActionPolicy, FormModel } from "@quorvel/forms/fields/model/formModel";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { installFieldCalculators } from "../../form-fields/fieldCalculators";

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
    // Without the hook no model is loaded, and form stays falsy. The hook is looked up again
    // below, as it may have gone during the wait.
    const form = formHooks.opened && (await FormModel.fromPageAccess(open.backend, { policy: formActionPolicy }));
    if (!isInFront()) return;
    if (form && formHooks.opened) {
      installFieldCalculators(form);
      open.forms = form;
      const { drawing, backend } = open;
      // The hook may call this much later; it does nothing once another drawing is in front, whose
      // list would be overwritten.
      const publish = () => isInFront() && publishForm(form);
      open.offs.push(formHooks.opened({ drawing, viewer, backend, form, publish }));
      // Set before publishing: if that throws, the file's own pictures aren't laid over the form
      // as well.
      isShown = true;
      publish();
    }
  } catch (error) {
    if (isInFront()) console.error("form fields could not be read:", error);
  }
  if (!isShown && isInFront()) open.offs.push(viewer.addLayer(new FileLooks(open.backend)));
}

export function publishForm(form: FormModel | null): void {
  appStore.set({ formFields: form ? formFieldRows(form) : [] });
}

function formFieldRows(form: FormModel): FormFieldRow[] {
  // Widgets count pages from 0 and rows from 1: widgets on pages 4 and 2 give page 3, the first
  // place of the field. A field without widgets is listed on page 1.
  return form.fields.map((field) => ({
    name: field.name,
    type: field.type,
    value: form.displayValue(field.name) ?? "",
    page: field.widgets.length > 0 ? Math.min(...field.widgets.map(({ page }) => page)) + 1 : 1,
    required: hasFlag(field, "required"),
  }));
}
